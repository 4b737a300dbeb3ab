/** How a combination such as "shift+mod+t" is told from the keys that are pressed. */

export interface PressedKey {
  /** "t", "(", "Tab", "ArrowLeft" */
  key: string
  /** The physical key: "KeyT" */
  code: string
  alt: boolean
  shift: boolean
  control: boolean
  meta: boolean
}

type Modifier = 'alt' | 'shift' | 'control' | 'meta'

const MODIFIERS: readonly Modifier[] = ['alt', 'shift', 'control', 'meta']
const MODIFIER_NAMES: Readonly<Record<string, Modifier>> = {
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
  ctrl: 'control',
  super: 'meta',
}
const KEY_NAMES: Readonly<Record<string, string>> = {
  esc: 'escape',
  left: 'arrowleft',
  right: 'arrowright',
  up: 'arrowup',
  down: 'arrowdown',
  plus: '+',
}

function modifierNamed(part: string, isMac: boolean): Modifier | undefined {
  if (part === 'mod') return isMac ? 'meta' : 'control'
  return Object.hasOwn(MODIFIER_NAMES, part) ? MODIFIER_NAMES[part] : undefined
}

/**
 * Whether exactly these keys are pressed. `plainCharacter` is what the physical key gives without any modifier, where
 * that is known: it lets "shift+9" match although Shift makes another character of it.
 */
export function isPressed(
  combination: string,
  pressed: PressedKey,
  isMac: boolean,
  plainCharacter?: string,
): boolean {
  const key = pressed.key.toLowerCase()
  const parts = combination.split('+')
  const held = MODIFIERS.filter(modifier => pressed[modifier] && modifier !== key)
  return parts.length === held.length + 1 && parts.every(matches)

  function matches(part: string): boolean {
    const modifier = modifierNamed(part, isMac)
    if (modifier) return pressed[modifier] || modifier === key
    return part === key || part === plainCharacter || KEY_NAMES[part] === key
  }
}

/** In a text with formats, bold, italic or underlined. */
export const isFormatting = (combination: string): boolean => /^mod\+[biu]$/.test(combination)

/** In a text field these keys write, go from word to word, or format the text. */
export const isTyping = (combination: string): boolean =>
  isFormatting(combination) || /^(?:(?:shift\+)?\w|mod\+(?:left|right))$/.test(combination)

/**
 * Whether the keys do nothing but what the browser does. With Enter and Escape, fields and dialogs go on to act, and
 * with "mod+0" the engine brings a whole window back to its size.
 */
export const isOwned = (combination: string): boolean =>
  !isTyping(combination) && !/(?:^|\+)(?:enter|esc)$|^mod\+0$/.test(combination)

/** A combination by its key and the modifiers that are held with it. */
export type OwnedKey = { key: string } & Partial<Record<Modifier, boolean>>

export function keyOf(combination: string, isMac: boolean): OwnedKey {
  const parts = combination.split('+')
  const name = parts.find(part => !modifierNamed(part, isMac)) ?? ''
  const held = parts.map(part => modifierNamed(part, isMac)).filter(modifier => modifier !== undefined)
  return { key: KEY_NAMES[name] ?? name, ...Object.fromEntries(held.map(modifier => [modifier, true])) }
}

export const ownedKeys = (combinations: readonly string[], isMac: boolean): OwnedKey[] =>
  combinations.filter(isOwned).map(combination => keyOf(combination, isMac))
