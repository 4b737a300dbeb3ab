import type { PressedKey } from '../../ext/keyMap/combination.ts'
import { ENTER, SELECT_ALL } from '../../messages/windows/keys.ts'
import type { TypedAhead } from '../../messages/windows/windows.ts'
import { rememberFocus } from '../elements/topLayer.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { createTurns } from '../util/turns.ts'
import { webviews } from '../webviews/webviews.ts'
import {
  followFocus,
  followOwnInput,
  forgetAhead,
  isTextField,
  noteOwn,
  pressEnter,
  putAhead,
  type TextField,
  writeOwn,
} from './fieldAhead.ts'
import { hasHandedOn, nextWindow, watchNextWindow } from './nextWindow.ts'

/**
 * The shortcut and the letters after it come by different ways, and either may be first. After the one for a new task the
 * field comes only once the user has seen all tasks.
 */
const WAITS_FOR_FIELD = 2000
/** So long after the shortcut, the page before can still hand on letters. */
const HANDS_ON_WITHIN = 1000

/** The field that the last shortcut has opened. What a page's process says reaches only that and the address bar. */
let opened: Element | null = null
interface Awaited {
  /** What has the focus until then. */
  from: Element | null
  /** What is typed here meanwhile. */
  typed: string[]
  /** By Escape. An Enter after that is for the page. */
  isLeft: boolean
}
/** There while a shortcut still opens a field. */
let awaited: Awaited | undefined
/** Who had the keyboard before the last shortcut. */
let before = { tabId: webviews.selectedId, until: 0 }
/** Enter that waits for what was typed before it. What comes after it is for the page that it opens, and too early. */
let entered: { until: number } | undefined
type Early = { typed: TypedAhead } | { press: () => void }

/** What pages and the window before got that was meant for a field, with the shortcuts among it. */
let waiting: (Early & { since: number })[] = []
/** A paste takes a moment, and what was typed after it waits. */
const inTurn = createTurns()

const isAddressField = (field: Element | null): field is TextField => field?.id === 'tab-editor-input'

function putWaiting(): void {
  inTurn(async () => {
    // A shortcut can open another field for what comes after it.
    while (waiting[0] && !awaited) {
      const [next] = waiting
      const field = document.activeElement
      const isField = isTextField(field) && (field === opened || isAddressField(field))
      if (!isField && 'typed' in next) return
      waiting.shift()
      if ('press' in next) {
        forgetAhead()
        next.press()
      } else if (isField) await putAhead(field, next.typed)
    }
  })
}

function forgetOld(): void {
  const young = waiting.filter(({ since }) => performance.now() - since < WAITS_FOR_FIELD)
  // What is left of an address must not open.
  const isWhole = young.length === waiting.length
  waiting = young.filter(early => isWhole || !('typed' in early) || early.typed.text !== ENTER)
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

/** Opens the address once all of it is there, unless the user has turned to something else by then. */
async function enter(field: TextField): Promise<void> {
  const { selectedId } = webviews
  const pressed = performance.now()
  const own = { until: pressed + WAITS_FOR_FIELD }
  entered = own
  // One that hangs or has gone must not keep the user from leaving it.
  await hasHandedOn(before.tabId, pressed).catch(swallow)
  pressAhead(() => {
    if (entered !== own || !isEntering()) return
    entered = undefined
    if (selectedId === webviews.selectedId && field.checkVisibility()) pressEnter(field)
  })
}

const isEntering = () => entered !== undefined && performance.now() < entered.until

function endWait(): void {
  const typed = awaited?.typed ?? []
  const isEntered = typed.at(-1) === ENTER
  if (isEntered) typed.pop()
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
  inTurn(() => writeOwn(typed))
  if (isEntered && isAddressField(opened)) enter(opened)
}

/**
 * Keeps what is typed for the field that a shortcut opens, and from the one that has the keyboard until then. `tabId` is the
 * tab that was shown before.
 */
export async function awaitField(opening: unknown, tabId = webviews.selectedId): Promise<void> {
  before = { tabId, until: performance.now() + HANDS_ON_WITHIN }
  entered = undefined
  const own: Awaited = { typed: [], isLeft: false, ...awaited, from: document.activeElement }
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

/** A shortcut from the window before comes after what was typed there before it. */
export function pressAhead(press: () => void): void {
  waiting.push({ press, since: performance.now() })
  putWaiting()
}

const keepLetter = corvellaWindow.keepLetters({
  rememberFocus,
  onText(text) {
    const { activeElement } = document
    if (awaited) {
      const isForPage = awaited.typed.at(-1) === ENTER || (awaited.isLeft && text === ENTER)
      if (!isForPage) awaited.typed.push(text)
    } else if (nextWindow.isAwaited()) nextWindow.type(text)
    else if (isEntering()) return
    else if (text !== ENTER) receive({ text, overtakenBy: 0 })
    else if (isAddressField(activeElement)) enter(activeElement)
  },
})

/** Nobody enters an address as it was offered, so soon: a page can still have what was typed or pasted in its place. */
function entersEarly({ key, timeStamp, shiftKey, isComposing }: KeyboardEvent): boolean {
  const { activeElement: field } = document
  if (key !== 'Enter' || shiftKey || isComposing || timeStamp > before.until || !isAddressField(field))
    return false
  return field.selectionStart === 0 && field.selectionEnd === field.value.length
}

function onKey(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey, shiftKey } = event
  if (awaited && key === 'Escape') awaited.isLeft = true
  if (awaited || nextWindow.isAwaited() || isEntering() || entersEarly(event)) keepLetter(event)
  else if (key.toLowerCase() === 'a' && (ctrlKey || metaKey) && !altKey && !shiftKey) noteOwn(SELECT_ALL)
}

/** The letters that have come before the shortcut that they follow. */
function handOverAwaited(): void {
  for (const text of awaited?.typed.splice(0) ?? []) nextWindow.type(text)
}

/** The user may see the new window already, and mean it by a shortcut, too. Else this window could lose a page. */
export function pressInNewWindow(pressed: PressedKey, opensField: boolean): boolean {
  const isShortcut = pressed.control || pressed.alt || pressed.meta || /^F\d/.test(pressed.key)
  if (!nextWindow.isAwaited() || !isShortcut) return false
  nextWindow.press(pressed, opensField)
  handOverAwaited()
  return true
}

/** The user types on for a window that is still being made, and not for the page that has the keyboard here. */
export function typeInNewWindow(): void {
  nextWindow.begin(waiting.splice(0).flatMap(early => ('typed' in early ? early.typed : [])))
  handOverAwaited()
  corvellaWindow.keepKeyboard()
}

/** Puts the first letters after a shortcut, which a busy page still got, into the field that they were meant for. */
export function receiveTypedAhead(): void {
  webviews.bindEvent('typed-ahead', (_, text) => {
    if (nextWindow.isAwaited()) nextWindow.typeLate(text)
    else receive({ text, overtakenBy: 0 })
  })
  ipc.on('typedAhead', receive)
  addEventListener('keydown', onKey, true)
  watchNextWindow()
  followOwnInput()
  addEventListener('focusin', ({ target }) => {
    followFocus(target)
    // Whoever opens the field fills and selects it first.
    queueMicrotask(() => {
      if (awaited && target !== awaited.from && !webviews.isPage(target)) endWait()
      else deliver()
    })
  })
}
