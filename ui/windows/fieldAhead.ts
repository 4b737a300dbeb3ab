import { EDIT_COMMANDS, ENTER, ERASE, PASTE, SELECT_ALL } from '../../messages/windows/keys.ts'
import type { TypedAhead } from '../../messages/windows/windows.ts'
import { swallow } from '../util/debug.ts'
import { urlParser } from '../util/urlParser.ts'

/** What came into the focused field from elsewhere, key by key. It stands before all that the user has typed there. */
let ahead: string[] = []
/** Where these letters begin: some shortcuts open the field with a first sign in it. */
let begin = 0
let isTypedInto = false
/** The user has selected all in the field, also what was typed before that and is still to come. */
let isAllSelected = false
/** And has typed in its place. */
let isReplaced = false

export type TextField = HTMLInputElement | HTMLTextAreaElement

export const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement

const write = (text: string) => document.execCommand(EDIT_COMMANDS[text] ?? 'insertText', false, text)

/** Nothing where the clipboard holds no text. */
const withClipboard = async (text: string) =>
  text === PASTE ? navigator.clipboard.readText().then(urlParser.joinLines, swallow) : text

/** Changes what stands before the caret, and leaves that where it is among the user's own letters. */
function replaceBefore(field: TextField, start: number, end: number, text: string): void {
  const { selectionStart, selectionEnd } = field
  const shift = text.length - (end - start)
  field.setRangeText(text, start, end)
  field.setSelectionRange((selectionStart ?? 0) + shift, (selectionEnd ?? 0) + shift)
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

function selectAll(field: TextField): void {
  // What the user has typed since takes the place of all.
  if (isTypedInto) replaceBefore(field, 0, begin + ahead.join('').length, '')
  else write(SELECT_ALL)
  ahead = []
  begin = 0
}

function put(field: TextField, text: string, overtakenBy: number): void {
  if (isReplaced) return
  const isErased = text === ERASE
  const before = ahead.slice(0, Math.max(0, ahead.length - overtakenBy))
  const after = ahead.slice(before.length)
  if (isErased && before.length === 0) return
  if (isTypedInto || overtakenBy > 0) {
    const end = begin + before.join('').length
    if (isErased) replaceBefore(field, end - 1, end, '')
    else replaceBefore(field, end, end, text)
  } else {
    if (isAllSelected && ahead.length > 0) field.setSelectionRange(field.value.length, field.value.length)
    write(text)
  }
  if (isAllSelected) field.select()
  const last = isErased ? before.pop()!.slice(0, -1) : text
  ahead = [...before, ...(last ? [last] : []), ...after]
}

export const pressEnter = (field: TextField): boolean =>
  field.dispatchEvent(new KeyboardEvent('keypress', { key: 'Enter', bubbles: true, cancelable: true }))

/** Puts what was typed elsewhere, and was meant for this field, before what the user has typed in it since. */
export async function putAhead(field: TextField, { text, overtakenBy }: TypedAhead): Promise<void> {
  if (text === SELECT_ALL) selectAll(field)
  else if (text === ENTER) {
    if (!isTypedInto) pressEnter(field)
  } else {
    const written = await withClipboard(text)
    if (written) put(field, written, overtakenBy)
  }
}

/** To be told of what the user does in the field itself. */
export function noteOwn(text?: string): void {
  if (text === SELECT_ALL) isAllSelected = true
  else isReplaced = isAllSelected
}

/** Writes what the user has typed for the field in the window itself, as if into the field. */
export async function writeOwn(typed: readonly string[]): Promise<void> {
  if (typed.length > 0) isTypedInto = true
  for (const text of typed) {
    const written = await withClipboard(text)
    if (written) write(written)
    noteOwn(text)
  }
}

/** What comes from now on is not for what the field held until now. */
export function forgetAhead(): void {
  ahead = []
  isTypedInto = false
  isAllSelected = false
  isReplaced = false
}

/** To be called as something else gets the focus. */
export function followFocus(target: EventTarget | null): void {
  // A new window gets the keyboard with the first letters in its field.
  const isTypedOn = ahead.length > 0 && isTextField(target) && target.value.startsWith(ahead.join(''), begin)
  if (isTypedOn) return
  forgetAhead()
  // Whoever opens the field fills and selects it first.
  queueMicrotask(() => {
    if (isTextField(target)) begin = target.selectionStart ?? 0
  })
}

export function followOwnInput(): void {
  addEventListener('beforeinput', () => {
    isTypedInto = true
    noteOwn()
  })
}
