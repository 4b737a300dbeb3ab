import type { Combinations } from '../../ext/keyMap/keyMap.ts'

export type KeyboardPlatform = 'mac' | 'windows' | 'linux'

/** "switchToNextTab" reads "Switch To Next Tab". */
export const formatCamelCase = (action: string): string =>
  action.replace(/([a-z])([A-Z])/g, '$1 $2').replace(/^./, first => first.toUpperCase())

/** Combinations as the keys of this computer are called. */
export function formatKeyValue(combinations: Combinations, platform: KeyboardPlatform): string {
  const text = [combinations].flat().join(', ')
  if (platform === 'mac') return text.replace(/\bmod\b/g, 'command')
  const named = text.replace(/\bmod\b/g, 'ctrl').replace(/\boption\b/g, 'alt')
  return platform === 'windows' ? named.replace(/\bsuper\b/g, 'win') : named
}

/** What the key map stores for a typed text; nothing when no combination is in it. */
export function parseKeyInput(text: string, platform: KeyboardPlatform): string | string[] | undefined {
  const combinations = text
    .toLowerCase()
    .split(/[,\n]/)
    // Keys are often written "Ctrl + L".
    .map(part => part.replace(/\s*\+\s*/g, '+').trim())
    .filter(part => part !== '')
    .map(part =>
      platform === 'mac'
        ? part.replace(/\b(command|cmd)\b/g, 'mod')
        : part
            .replace(/\b(control|ctrl)\b/g, 'mod')
            .replace(/\balt\b/g, 'option')
            .replace(/\bwin\b/g, 'super'),
    )
  return combinations.length > 1 ? combinations : combinations[0]
}
