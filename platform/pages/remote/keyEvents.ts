import type { Protocol } from 'devtools-protocol'
import type { BoundKey } from '../../inPage/wire.ts'
import { type HeldKey, isCharacter, isCommand, sumOfModifiers } from '../../shared/heldKeys.ts'

type KeyEvent = Protocol.Input.DispatchKeyEventRequest

/** The engine edits and scrolls by these numbers, not by the key's name. */
const KEY_NUMBERS: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
}

const OTHER_NAMES = new Map(
  Object.entries({
    return: 'Enter',
    esc: 'Escape',
    space: ' ',
    left: 'ArrowLeft',
    up: 'ArrowUp',
    right: 'ArrowRight',
    down: 'ArrowDown',
  }),
)

const CONTROL_KEYS: Record<string, string> = {
  '\b': 'Backspace',
  '\t': 'Tab',
  '\r': 'Enter',
  '\x1b': 'Escape',
  '\x7f': 'Delete',
}

/** The engine renames a key that is given as a control character. It would then be taken for a key of the user. */
export const keyAsSeen = (key: string): string =>
  /[\p{Cc}\p{Cs}]/u.test(key) ? (CONTROL_KEYS[key] ?? '') : key

function textOf(key: string): string | undefined {
  if (key === 'Enter') return '\r'
  return isCharacter(key) ? key : undefined
}

const downAndUp = (key: Omit<KeyEvent, 'type'>): [down: KeyEvent, up: KeyEvent] => [
  { ...key, type: key.text ? 'keyDown' : 'rawKeyDown' },
  { ...key, type: 'keyUp', text: undefined },
]

function describeKey(name: string): Omit<KeyEvent, 'type'> | undefined {
  const lower = name.toLowerCase()
  const key =
    OTHER_NAMES.get(lower) ?? Object.keys(KEY_NUMBERS).find(each => each.toLowerCase() === lower) ?? name
  if (Object.hasOwn(KEY_NUMBERS, key)) {
    return {
      key,
      code: key,
      windowsVirtualKeyCode: KEY_NUMBERS[key],
      text: textOf(key),
    }
  }
  if (!isCharacter(key)) return undefined
  if (!/^[a-z\d ]$/i.test(key)) return { key, text: key }
  const upper = key.toUpperCase()
  const code = key === ' ' ? 'Space' : `${/\d/.test(key) ? 'Digit' : 'Key'}${upper}`
  return { key, code, windowsVirtualKeyCode: upper.charCodeAt(0), text: key }
}

/** The way down and up of one key. Combinations and function keys are none: they would run the engine's commands. */
export function keyEvents(name: string): [down: KeyEvent, up: KeyEvent] {
  const key = describeKey(name)
  if (!key)
    throw new Error(
      `Unknown key "${name}". Use one character, Space, ${Object.keys(KEY_NUMBERS).join(', ')}.`,
    )
  return downAndUp(key)
}

/** A press of the user that the engine has told us of, and no page. */
export function boundKeyEvents(bound: BoundKey): [KeyEvent, KeyEvent] {
  const key = bound.shift ? bound.key.toUpperCase() : bound.key
  const described = describeKey(key) ?? { key }
  return downAndUp({ ...described, text: undefined, modifiers: sumOfModifiers(bound) })
}

/** A key of the user once more, as it was pressed. */
export function heldKeyEvents(held: HeldKey): [down: KeyEvent, up: KeyEvent] {
  const { key, code, keyCode, modifiers } = held
  const text = isCommand(held) ? undefined : textOf(key)
  return downAndUp({ key, code, windowsVirtualKeyCode: keyCode, modifiers, text })
}
