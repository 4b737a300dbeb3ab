import type { PressedKey } from '../../ext/keyMap/combination.ts'
import { EDIT_COMMANDS, ERASE, PASTE, SELECT_ALL } from '../../messages/windows/keys.ts'
import type { TypedAhead } from '../../messages/windows/windows.ts'
import { rememberFocus } from '../elements/topLayer.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'
import { webviews } from '../webviews/webviews.ts'

/**
 * The shortcut and the letters after it come by different ways, and either may be first. After the one for a new task the
 * field comes only once the user has seen all tasks.
 */
const WAITS_FOR_FIELD = 2000
/** Afterwards the new window has the keyboard, or will not get it. On a busy computer its page takes seconds. */
const HAND_OVER_LIMIT = 5000

/** The field that the last shortcut has opened. What a page's process says reaches only that and the address bar. */
let opened: Element | null = null
/** There while a shortcut still opens a field: what has the focus until then, and what is typed here meanwhile. */
let awaited: { from: Element | null; typed: string[] } | undefined
/** What pages got that was meant for a field. */
let waiting: { typed: TypedAhead; since: number }[] = []
/** Until then, what is typed here is meant for the window that the user has asked for. */
let handsOverUntil = 0
/** How much of it was typed into the interface. What the page got before may come later. */
let handedOver = 0
/** Whether another window or a page has got the keyboard since. */
let hasLeft = false
/** What came into the field from elsewhere, key by key. It stands before all that the user has typed here. */
let ahead: string[] = []
/** Where these letters begin: some shortcuts open the field with a first sign in it. */
let begin = 0
let isTypedInto = false
/** A paste takes a moment, and what was typed after it waits. */
let lastTurn: Promise<unknown> = Promise.resolve()

type TextField = HTMLInputElement | HTMLTextAreaElement

const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement

function inTurn(work: () => Promise<void>): void {
  lastTurn = lastTurn.then(work).catch(swallow)
}

const write = (text: string) => document.execCommand(EDIT_COMMANDS[text] ?? 'insertText', false, text)

/** Nothing where the clipboard holds no text. */
const withClipboard = async (text: string) =>
  text === PASTE ? navigator.clipboard.readText().then(urlParser.joinLines, swallow) : text

function selectAll(): void {
  if (isTypedInto) return
  write(SELECT_ALL)
  ahead = []
  begin = 0
}

function put(field: TextField, text: string, overtakenBy: number): void {
  const isErased = text === ERASE
  const before = ahead.slice(0, Math.max(0, ahead.length - overtakenBy))
  const after = ahead.slice(before.length)
  if (isErased && before.length === 0) return
  if (isTypedInto || overtakenBy > 0) {
    const end = begin + before.join('').length
    const { selectionStart, selectionEnd } = field
    const shift = isErased ? -1 : text.length
    field.setRangeText(isErased ? '' : text, isErased ? end - 1 : end, end)
    field.setSelectionRange((selectionStart ?? 0) + shift, (selectionEnd ?? 0) + shift)
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  } else write(text)
  const last = isErased ? before.pop()!.slice(0, -1) : text
  ahead = [...before, ...(last ? [last] : []), ...after]
}

function putWaiting(): void {
  inTurn(async () => {
    const field = document.activeElement
    if (!isTextField(field) || (field !== opened && field.id !== 'tab-editor-input')) return
    for (const { typed } of waiting.splice(0)) {
      const { text, overtakenBy } = typed
      if (text === SELECT_ALL) selectAll()
      else {
        const written = await withClipboard(text)
        if (written) put(field, written, overtakenBy)
      }
    }
  })
}

function forgetOld(): void {
  waiting = waiting.filter(({ since }) => performance.now() - since < WAITS_FOR_FIELD)
}

function deliver(): void {
  if (awaited) return
  forgetOld()
  putWaiting()
}

/** No field has opened, as when the keys have closed what they opened before: the page keeps what it got. */
async function returnToPage(): Promise<void> {
  if (webviews.selectedId === null) return
  await webviews.callAsync(webviews.selectedId, 'returnTypedAhead').catch(swallow)
  waiting = []
}

function endWait(): void {
  const typed = awaited?.typed ?? []
  awaited = undefined
  opened = document.activeElement
  if (webviews.isPage(opened)) {
    returnToPage()
    return
  }
  if (!isTextField(opened)) {
    // The field for a new task comes only once the user has seen all tasks.
    const since = performance.now()
    waiting.push(...typed.map(text => ({ typed: { text, overtakenBy: 0 }, since })))
    return
  }
  // What a page got came first.
  putWaiting()
  inTurn(async () => {
    if (typed.length > 0) isTypedInto = true
    for (const text of typed) {
      const written = await withClipboard(text)
      if (written) write(written)
    }
  })
}

/** Keeps what is typed for the field that a shortcut opens, and from the one that has the keyboard until then. */
export async function awaitField(opening: unknown): Promise<void> {
  const own = { from: document.activeElement, typed: awaited?.typed ?? [] }
  awaited = own
  forgetOld()
  try {
    await opening
  } finally {
    if (awaited === own) endWait()
  }
}

function receive(typed: TypedAhead): void {
  waiting.push({ typed, since: performance.now() })
  deliver()
}

const handsOver = () => performance.now() < handsOverUntil
const endHandOver = () => {
  handsOverUntil = 0
}

function handOver(text: string): void {
  ipc.send('typeInNewWindow', { text, overtakenBy: 0 })
  handedOver = Math.max(0, handedOver + (text === ERASE ? -1 : 1))
}

/** The letters that have come before the shortcut that they follow. */
function handOverAwaited(): void {
  for (const text of awaited?.typed.splice(0) ?? []) handOver(text)
}

const keepLetter = corvellaWindow.keepLetters({
  rememberFocus,
  onText(text) {
    if (awaited) awaited.typed.push(text)
    else if (handsOver()) handOver(text)
    else receive({ text, overtakenBy: 0 })
  },
})

function keepForField(event: KeyboardEvent): void {
  if (awaited || handsOver()) keepLetter(event)
}

/** The user may see the new window already, and mean it by a shortcut, too. Else this window could lose a page. */
export function pressInNewWindow({ key, alt, shift, control, meta }: PressedKey): boolean {
  if (!handsOver() || !(control || alt || meta)) return false
  ipc.send('pressInNewWindow', { key, alt, shift, control, meta })
  handOverAwaited()
  return true
}

/** The user types on for a window that is still being made, and not for the page that has the keyboard here. */
export function typeInNewWindow(): void {
  handsOverUntil = performance.now() + HAND_OVER_LIMIT
  handedOver = 0
  hasLeft = false
  for (const { typed } of waiting.splice(0)) ipc.send('typeInNewWindow', typed)
  handOverAwaited()
  const { activeElement } = document
  if (!webviews.isPage(activeElement)) return
  activeElement.blur()
  window.focus()
}

/** Puts the first letters after a shortcut, which a busy page still got, into the field that they were meant for. */
export function receiveTypedAhead(): void {
  webviews.bindEvent('typed-ahead', (_, text) => {
    if (handsOver()) ipc.send('typeInNewWindow', { text, overtakenBy: handedOver })
    else receive({ text, overtakenBy: 0 })
  })
  ipc.on('typedAhead', receive)
  addEventListener('keydown', keepForField, true)
  // What is typed after coming back is for this window. Until then a busy page may still have letters for the new one.
  addEventListener('blur', () => {
    hasLeft = true
  })
  addEventListener('focus', () => hasLeft && endHandOver())
  addEventListener('pointerdown', endHandOver, true)
  addEventListener('focusin', ({ target }) => {
    if (webviews.isPage(target)) endHandOver()
    // A new window gets the keyboard with the first letters in its field.
    const isTypedOn =
      ahead.length > 0 && isTextField(target) && target.value.startsWith(ahead.join(''), begin)
    if (!isTypedOn) {
      ahead = []
      isTypedInto = false
    }
    // Whoever opens the field fills and selects it first.
    queueMicrotask(() => {
      if (!isTypedOn && isTextField(target)) begin = target.selectionStart ?? 0
      if (awaited && target !== awaited.from && !webviews.isPage(target)) endWait()
      else deliver()
    })
  })
  addEventListener('beforeinput', () => {
    isTypedInto = true
  })
}
