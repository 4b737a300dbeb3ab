import type { KeyInput } from '../../messages/tabs/pageEvents.ts'

/**
 * Chromium runs commands of its own for key presses that a page leaves alone: it would reload the whole window,
 * close it, or open one without any of our interface. Both halves of the layer that run in pages keep it from that.
 */

/**
 * By the key without Shift. The modifiers are Control (Command on a Mac), Alt and Shift, in this order. Control with 0
 * is left to the engine: it undoes a zoom of the whole window, which a busy page may be too late to prevent.
 */
const COMMANDS: Record<string, readonly string[]> = {
  C: [...'123456789defghjklnoprstuw+-=', 'tab', 'pageup', 'pagedown', 'f4', 'f5', 'browserrefresh'],
  CS: [...'abcdeghijklmnopqrtuwy+-=', 'tab', 'pageup', 'pagedown', 'delete', 'f5'],
  CA: ['i', 'j', 'u', 'c', 'arrowleft', 'arrowright'],
  A: [...'def', 'arrowleft', 'arrowright', 'home'],
  AS: [...'abit'],
  S: ['escape', 'f3', 'f5', 'browserrefresh'],
  '': [
    ...['f1', 'f3', 'f5', 'f6', 'f7', 'f10', 'f11', 'f12', 'browserback', 'browserforward', 'browserhome'],
    ...[
      'browserrefresh',
      'browserfavorites',
      'browsersearch',
      'close',
      'new',
      'open',
      'print',
      'save',
      'find',
    ],
  ],
}

/** Reload or close the window, or open one of Chromium's: nothing that a page does may let these through. */
const RESERVED: Record<string, readonly string[]> = {
  C: ['n', 'r', 't', 'w', 'tab', 'f4', 'f5', 'browserrefresh'],
  CS: ['n', 'q', 'r', 't', 'w', 'tab', 'f5'],
  S: ['f5', 'browserrefresh'],
  '': ['f5', 'browserrefresh', 'close', 'new'],
}

/** Reload, close, zoom, search, print or inspect a window of the engine's own, and show it in full screen. */
const WITHIN_WINDOW: Record<string, readonly string[]> = {
  C: [...'fgprw+-=', 'f4', 'f5', 'browserrefresh'],
  CS: [...'gijrw+-=', 'f5'],
  S: ['f3', 'f5', 'browserrefresh'],
  '': ['f3', 'f5', 'f11', 'f12', 'browserrefresh', 'close', 'print', 'find'],
}

const byHeldKeys = (table: Record<string, readonly string[]>) =>
  new Map(Object.entries(table).map(([held, keys]) => [held, new Set(keys)]))

const commands = byHeldKeys(COMMANDS)
const reserved = byHeldKeys(RESERVED)
const withinWindow = byHeldKeys(WITHIN_WINDOW)

/** What a letter or digit key gives without Shift, wherever the layout puts it; other keys go by their name. */
export function plainKey({ key, code }: { key: string; code: string }): string {
  const [, character] = /^(?:Key|Digit|Numpad)([A-Z0-9])$/.exec(code) ?? []
  // In a layout with other letters Chromium takes the key by its place. That is all it tells of one that a way of writing,
  // such as the entry of a character by its number, has taken.
  const isForeign = key === 'Process' || (key.length === 1 && key.charCodeAt(0) > 0x7f)
  return character && (isForeign || /\d/.test(character)) ? character.toLowerCase() : key.toLowerCase()
}

/** When an input was, in ms since 1970: unlike `timeStamp` alike for all pages. Each frame has a clock of its own. */
export const timeOf = ({ timeStamp, view }: Event & { view?: Window | null }): number =>
  Date.now() - ((view ?? window).performance.now() - timeStamp)

export const keyInputOf = (event: KeyboardEvent): KeyInput => ({
  type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
  key: event.key,
  code: event.code,
  isAutoRepeat: event.repeat,
  alt: event.altKey,
  shift: event.shiftKey,
  control: event.ctrlKey,
  meta: event.metaKey,
  at: timeOf(event),
})

const isMac = navigator.platform.startsWith('Mac')

/** The key that writes a layout's further characters can look like Control and Alt together. */
export const writesCharacter = (event: KeyboardEvent) =>
  event.getModifierState('AltGraph') || (isMac && event.altKey && !event.metaKey && !event.ctrlKey)

function isIn(table: Map<string, Set<string>>, event: KeyboardEvent): boolean {
  if (writesCharacter(event)) return false
  const held = `${event.ctrlKey || event.metaKey ? 'C' : ''}${event.altKey ? 'A' : ''}${event.shiftKey ? 'S' : ''}`
  return table.get(held)?.has(plainKey(event)) ?? false
}

/** Bold, italic and underline are the editor's own as long as it has the keyboard. */
function belongsToEditor(event: KeyboardEvent): boolean {
  const [target] = event.composedPath()
  return target instanceof HTMLElement && target.isContentEditable && 'biu'.includes(event.key.toLowerCase())
}

/**
 * Lets the page see an input and act on it, and calls back after its last listener, while the input can still be
 * cancelled. The page may stop the event anywhere on its way: whoever hears it there last calls back. Only a page that
 * stops it for all other listeners keeps the call from coming.
 */
export function afterPage(event: Event, callBack: () => void): void {
  const path = event.composedPath()
  const ending = new AbortController()
  const listener = (passing: Event) => {
    // On a busy computer the next event can come before the listeners are gone.
    if (passing !== event) return
    const isOver = passing.eventPhase !== Event.CAPTURING_PHASE && passing.currentTarget === path.at(-1)
    if (!isOver && !passing.cancelBubble) return
    ending.abort()
    callBack()
  }
  for (const capture of [true, false]) {
    for (const target of path) {
      target.addEventListener(event.type, listener, { capture, passive: false, signal: ending.signal })
    }
  }
  setTimeout(() => ending.abort())
}

/** The engine takes a cancelled input for done. */
export const cancelAtEnd = (event: Event): void => afterPage(event, () => event.preventDefault())

/** Cancelled before the page sees it. */
export const isReserved = (event: KeyboardEvent): boolean => isIn(reserved, event)

export const isEngineKey = (event: KeyboardEvent): boolean =>
  isReserved(event) || (isIn(commands, event) && !belongsToEditor(event))

/** Whether the engine's command for the keys is one for its own window, where a page has that to itself. */
export const isWithinWindow = (event: KeyboardEvent): boolean => isIn(withinWindow, event)

/** Call it for a press before the page sees it. One that the browser has bound is kept from the page's fields too. */
export function keepFromEngine(event: KeyboardEvent, isBound = false): void {
  if (isReserved(event)) event.preventDefault()
  else if (isBound || isEngineKey(event)) cancelAtEnd(event)
}
