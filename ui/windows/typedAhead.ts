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
  putAhead,
  writeOwn,
} from './fieldAhead.ts'
import { nextWindow, watchNextWindow } from './nextWindow.ts'

/**
 * The shortcut and the letters after it come by different ways, and either may be first. After the one for a new task the
 * field comes only once the user has seen all tasks.
 */
const WAITS_FOR_FIELD = 2000

/** The field that the last shortcut has opened. What a page's process says reaches only that and the address bar. */
let opened: Element | null = null
/** There while a shortcut still opens a field: what has the focus until then, and what is typed here meanwhile. */
let awaited: { from: Element | null; typed: string[] } | undefined
type Early = { typed: TypedAhead } | { press: () => void }

/** What pages and the window before got that was meant for a field, with the shortcuts among it. */
let waiting: (Early & { since: number })[] = []
/** A paste takes a moment, and what was typed after it waits. */
const inTurn = createTurns()

function putWaiting(): void {
  inTurn(async () => {
    // A shortcut can open another field for what comes after it.
    while (waiting[0] && !awaited) {
      const [next] = waiting
      const field = document.activeElement
      const isField = isTextField(field) && (field === opened || field.id === 'tab-editor-input')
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
  inTurn(() => writeOwn(typed))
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

/** A shortcut from the window before comes after what was typed there before it. */
export function pressAhead(press: () => void): void {
  waiting.push({ press, since: performance.now() })
  putWaiting()
}

const keepLetter = corvellaWindow.keepLetters({
  rememberFocus,
  onText(text) {
    if (awaited) awaited.typed.push(text)
    else if (nextWindow.isAwaited()) nextWindow.type(text)
    else receive({ text, overtakenBy: 0 })
  },
})

function onKey(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey, shiftKey } = event
  const hasCommand = ctrlKey || metaKey
  if (awaited || nextWindow.isAwaited()) {
    if (!awaited && key === 'Enter' && !hasCommand && !altKey) nextWindow.enter()
    keepLetter(event)
  } else if (key.toLowerCase() === 'a' && hasCommand && !altKey && !shiftKey) noteOwn(SELECT_ALL)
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
