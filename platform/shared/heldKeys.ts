import type { KeyInput } from '../../messages/tabs/pageEvents.ts'

/** A key that the user pressed while a page had borrowed the keyboard. */
export interface HeldKey {
  /** A character, or a name such as "Backspace". */
  key: string
  code: string
  keyCode: number
  /** As `modifiersOf` gives them. */
  modifiers: number
  /** In ms since 1970: keys are held in two processes, and only this puts them back in order. */
  time: number
}

/** What a program is about to type: one key, or a text that comes without any. */
export interface ProgramsTyping {
  key?: string | undefined
  /** Those that the program holds down with it. */
  modifiers?: number | undefined
  text?: string | undefined
}

type HeldModifiers = Pick<KeyInput, 'alt' | 'control' | 'meta' | 'shift'>

/** As the engine's protocol counts them. */
const MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }

export const isModifier = (key: string): boolean => Object.hasOwn(MODIFIERS, key)

/** The sum of those that are down. */
export const modifiersOf = (event: KeyboardEvent | MouseEvent): number =>
  Object.entries(MODIFIERS).reduce(
    (sum, [name, value]) => sum + (event.getModifierState(name) ? value : 0),
    0,
  )

export const sumOfModifiers = ({ alt, control, meta, shift }: Partial<HeldModifiers>): number =>
  (alt ? MODIFIERS.Alt : 0) |
  (control ? MODIFIERS.Control : 0) |
  (meta ? MODIFIERS.Meta : 0) |
  (shift ? MODIFIERS.Shift : 0)

/** A letter on its own tells the number of the character in place of the key's. Of most others only a name is known. */
function keyCodeOf({ type, keyCode }: KeyboardEvent): number {
  if (type !== 'keypress') return keyCode
  const character = String.fromCharCode(keyCode).toUpperCase()
  return /[A-Z\d \r]/.test(character) ? character.charCodeAt(0) : 0
}

/** Keeps a key event from everybody else. Gives the key if it is one to hand on. */
export function holdKey(event: KeyboardEvent): HeldKey | undefined {
  event.preventDefault()
  event.stopImmediatePropagation()
  const { type, key, code, timeStamp } = event
  if (type === 'keyup' || isModifier(key)) return undefined
  const time = performance.timeOrigin + timeStamp
  return { key, code, keyCode: keyCodeOf(event), modifiers: modifiersOf(event), time }
}

/** Whether it is the key that was sent. One whose name the engine does not know comes without any, as no real key does. */
export const isSentKey = (key: string, sent: string | undefined): boolean =>
  sent !== undefined && (key === sent || key === '')

/** Whether a key is the program's own. */
export const isOwnKey = (
  { key, modifiers }: Pick<HeldKey, 'key' | 'modifiers'>,
  own: ProgramsTyping | undefined,
): boolean => isSentKey(key, own?.key) && modifiers === (own?.modifiers ?? 0)

/** Whether a program's text is about to be written, which comes without keys. */
export const isOwnText = (event: InputEvent, ownText: string | undefined): boolean =>
  event.isTrusted && event.inputType === 'insertText' && event.data === ownText

export const isCharacter = (key: string): boolean => [...key].length === 1

export const isCommand = ({ modifiers }: HeldKey): boolean => (modifiers & ~MODIFIERS.Shift) !== 0

/** It only writes or deletes a character. */
export const isTyping = (held: HeldKey): boolean =>
  !isCommand(held) && (isCharacter(held.key) || held.key === 'Backspace')
