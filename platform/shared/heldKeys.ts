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
  text?: string | undefined
}

/** As the engine's protocol counts them. */
const MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }

export const isModifier = (key: string): boolean => Object.hasOwn(MODIFIERS, key)

/** The sum of those that are down. */
export const modifiersOf = (event: KeyboardEvent | MouseEvent): number =>
  Object.entries(MODIFIERS).reduce(
    (sum, [name, value]) => sum + (event.getModifierState(name) ? value : 0),
    0,
  )

/** Keeps a key event from everybody else. Gives the key if it is one to hand on. */
export function holdKey(event: KeyboardEvent): HeldKey | undefined {
  event.preventDefault()
  event.stopImmediatePropagation()
  const { type, key, code, keyCode, timeStamp } = event
  if (type !== 'keydown' || isModifier(key)) return undefined
  return { key, code, keyCode, modifiers: modifiersOf(event), time: performance.timeOrigin + timeStamp }
}

/** Whether a key is the program's own. One whose name the engine does not know comes without any, as no real key does. */
export const isOwnKey = (key: string, ownKey: string | undefined): boolean =>
  ownKey !== undefined && (key === ownKey || key === '')

/** Whether a program's text is about to be written, which comes without keys. */
export const isOwnText = (event: InputEvent, ownText: string | undefined): boolean =>
  event.isTrusted && event.inputType === 'insertText' && event.data === ownText

export const isCharacter = (key: string): boolean => [...key].length === 1

export const isCommand = ({ modifiers }: HeldKey): boolean => (modifiers & ~MODIFIERS.Shift) !== 0

/** It only writes or deletes a character. */
export const isTyping = (held: HeldKey): boolean =>
  !isCommand(held) && (isCharacter(held.key) || held.key === 'Backspace')
