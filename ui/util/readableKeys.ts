type Platform = 'mac' | 'windows' | 'linux'

const NAMES: Readonly<Record<Platform, Readonly<Record<string, string>>>> = {
  mac: {
    mod: 'Cmd',
    ctrl: 'Ctrl',
    option: 'Option',
    alt: 'Option',
    shift: 'Shift',
    super: 'Cmd',
  },
  windows: { mod: 'Ctrl', ctrl: 'Ctrl', option: 'Alt', alt: 'Alt', shift: 'Shift', super: 'Win' },
  linux: { mod: 'Ctrl', ctrl: 'Ctrl', option: 'Alt', alt: 'Alt', shift: 'Shift', super: 'Win' },
}
/** In the order in which each system writes them. */
const ORDER = ['Ctrl', 'Option', 'Alt', 'Shift', 'Win', 'Cmd']

/** A combination as people read it: "shift+mod+g" as "Ctrl+Shift+G". */
export function readableKeys(combination: string, platform: Platform): string {
  const names = NAMES[platform]
  const parts = combination.split('+')
  const modifiers = parts
    .flatMap(part => names[part] ?? [])
    .sort((a, b) => ORDER.indexOf(a) - ORDER.indexOf(b))
  const key = parts.find(part => !Object.hasOwn(names, part)) ?? ''
  return [...modifiers, key.charAt(0).toUpperCase() + key.slice(1)].join('+')
}
