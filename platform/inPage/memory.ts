import { withoutFragment } from '../addresses.ts'
import { plainKey } from '../shared/engineKeys.ts'
import { wouldAsk } from '../shared/unsavedWork.ts'
import { receive, send } from './line.ts'
import { tellState } from './pageWorld.ts'
import { readingPlace, returnTo, watchReading } from './readingPlace.ts'
import { holdsText } from './savedText.ts'
import { whileLoading } from './tries.ts'
import type { PageEntry, PageMemory, WrittenText } from './wire.ts'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement
type Written = Field | HTMLElement

/** A script may not fill in files. */
const KEPT_OUT = 'input:is([type=password], [type=file], [type=hidden])'
const SECRET = /^off$|password|one-time-code|^cc-/
const WRITTEN_IN = 'input, textarea, select, [contenteditable]:not([contenteditable] *)'
const BUTTON = 'button, [type=submit], [type=button], [role=button]'
const COMMAND = `${BUTTON}, a, [role=link], [role=menuitem], [onclick]`

/** What the user has written in. */
const edited = new WeakSet<EventTarget>()
/** What each held before. */
const before = new WeakMap<EventTarget, string>()
/** What came with the page's HTML. A script can draw the like for another person, customer or step. */
const fromHTML = new WeakSet<Written>()
/** Many a page shows a password. */
const secret = new WeakSet<EventTarget>()

const isField = (element: Written): element is Field => 'form' in element && 'value' in element

const isSwitch = (element: Written): element is HTMLInputElement =>
  element instanceof HTMLInputElement && (element.type === 'checkbox' || element.type === 'radio')

/** An editor can make its HTML anew at each load. */
function textIn(element: Written): string {
  if (isSwitch(element)) return String(element.checked)
  return isField(element) ? element.value : element.textContent
}

function defaultOf(field: Field): string {
  if (isSwitch(field)) return String(field.defaultChecked)
  if (!(field instanceof HTMLSelectElement)) return field.defaultValue
  const options = [...field.options]
  return (options.find(option => option.defaultSelected) ?? options[0])?.value ?? ''
}

const loadType = () => (performance.getEntriesByType('navigation') as PerformanceNavigationTiming[])[0]?.type

/** After "Back" the engine has filled in the fields, which it won't at the next load. */
function heldByPage(element: Written): string {
  return isField(element) && loadType() === 'back_forward' ? defaultOf(element) : textIn(element)
}

function isKeptOut(element: Written): boolean {
  if (!isField(element)) return false
  if (element instanceof HTMLSelectElement && element.multiple) return true
  const hints = [element.autocomplete, element.form?.autocomplete ?? '']
  if (element.matches(KEPT_OUT) || secret.has(element) || hints.some(hint => SECRET.test(hint))) return true
  // A code editor takes the keys in a field that nobody sees, and keeps the text elsewhere.
  const { parentElement: box } = element
  return box?.clientHeight === 0 && getComputedStyle(box).overflowY === 'hidden'
}

/** The next step of a form has other fields, and a list may have grown. */
function markOf(element: Written): string {
  const { localName, id, ariaLabel } = element
  const { type, name, form = null, value } = isField(element) ? element : {}
  return [localName, id, ariaLabel, type, name, form?.action, isSwitch(element) && value].join()
}

/** Such as the task that a box is for, or the post that a comment answers. */
function textBeside(element: Written): string {
  const own = element.textContent
  for (let around = element.parentElement; around; around = around.parentElement) {
    const text = around.textContent.replace(own, '').trim()
    if (text) return text.slice(0, 500)
  }
  return ''
}

function groupBy(elements: Iterable<Written>, keyOf: (element: Written) => string): Map<string, Written[]> {
  const groups = new Map<string, Written[]>()
  for (const element of elements) {
    const key = keyOf(element)
    const group = groups.get(key)
    if (group) group.push(element)
    else groups.set(key, [element])
  }
  return groups
}

function byMark(): Map<string, Written[]> {
  const marked = groupBy(document.querySelectorAll<Written>(WRITTEN_IN), markOf)
  // A list may have another order at the next load.
  const inList = (mark: string, alike: Written[]) => groupBy(alike, each => `${mark},${textBeside(each)}`)
  return new Map(
    [...marked].flatMap(([mark, alike]) => (alike.length > 1 ? [...inList(mark, alike)] : [[mark, alike]])),
  )
}

function readWritten(): WrittenText[] {
  return [...byMark()].flatMap(([mark, alike]) =>
    alike.flatMap((element, index) => {
      const initial = isField(element) ? defaultOf(element) : undefined
      const earlier = edited.has(element) ? (before.get(element) ?? initial) : undefined
      // The engine may have given it back itself, or a script have written it.
      const isWritten = earlier !== undefined || (isField(element) && textIn(element) !== initial)
      if (!isWritten || isKeptOut(element)) return []
      const value = isField(element) ? textIn(element) : element.innerHTML
      return { mark, count: alike.length, index, value, earlier, initial }
    }),
  )
}

function readStorage(name: 'localStorage' | 'sessionStorage'): Record<string, string> {
  try {
    return { ...window[name] }
  } catch {
    // The page runs in a sandbox that has none.
    return {}
  }
}

function readEntries(): Record<number, PageEntry> {
  const { currentEntry } = navigation
  if (!currentEntry) return {}
  tellState()
  return Object.fromEntries(
    navigation.entries().map(({ key, index, url }) => [index - currentEntry.index, { key, url: url ?? '' }]),
  )
}

/** What the page says, without what is written in it. */
function pageText(): string {
  const editors = [...document.querySelectorAll<HTMLElement>('[contenteditable]')]
  // biome-ignore lint/performance/useDomNodeTextContent: the page's scripts can differ at each load
  return editors.reduce((text, editor) => text.replace(editor.innerText, ''), document.body.innerText)
}

/** As of the last question, which comes before the page goes: the page may show something at each. */
let wasUnsaved = false

const remember = (isMove: boolean): PageMemory => ({
  origin: location.origin,
  isUnsaved: wasUnsaved,
  ...(isMove && { text: pageText() }),
  url: withoutFragment(location.href),
  place: readingPlace(),
  written: readWritten(),
  storage: readStorage('sessionStorage'),
  entries: readEntries(),
})

/** What was given back, and the page knows nothing of: one that saves by itself would save it over something newer. */
const untold = new Map<Written, string>()

/** Whether that was unsaved work at the load before. */
let hasWorkBack = false

/** Those of its texts that the page has sent to its server since, or kept in its storage before. */
const sent = new Set<string>()
const keptBefore = new Set<string>()

const isKept = (text: string) =>
  Object.values(readStorage('localStorage')).some(held => holdsText(held, text))

/** By a timer: no key of the user's has told the page of it. */
const isSaved = (text: string) => sent.has(text) || (isKept(text) && !keptBefore.has(text))

function noteSent(body: string): void {
  for (const text of untold.values()) if (holdsText(body, text)) sent.add(text)
}

const hasUntoldWork = () =>
  [...untold].some(([element, text]) => element.isConnected && textIn(element) === text && !isSaved(text))

/** Whether the user would lose work with the page. With work that has come back, it need not have been touched to ask. */
export function hasUnsavedWork(): boolean {
  wasUnsaved = (hasWorkBack || navigator.userActivation.hasBeenActive) && wouldAsk()
  return wasUnsaved
}

function tellPage(event: Event): void {
  if (!event.isTrusted || !(event.target instanceof Element)) return
  for (const [element, text] of untold) {
    if (!needsText(element, event.target, event)) continue
    untold.delete(element)
    if (textIn(element) === text) element.dispatchEvent(new Event('input', { bubbles: true }))
  }
}

/** Many a page shows by the pointer alone that something can be clicked. */
const isCommand = (target: Element) =>
  target.closest(COMMAND) !== null || getComputedStyle(target).cursor === 'pointer'

const isSaveKey = (event: Event) =>
  event instanceof KeyboardEvent && (event.ctrlKey || event.metaKey) && plainKey(event) === 's'

/**
 * Whether the user is about to send it, or writes on beside it. At any other click, a list that the text filters would
 * change under the pointer.
 */
function needsText(element: Written, target: Element, event: Event): boolean {
  if (isSaveKey(event)) return true
  // What is typed there tells the page by itself.
  if (element.contains(target)) return event instanceof KeyboardEvent && event.key === 'Enter'
  const form = element.closest('form')
  // Without a form, one line is mostly for a search.
  const isForSearch = !form && element instanceof HTMLInputElement
  // "Save" can stand far away. Told at the press, the page could move it from under the pointer.
  if (event.type === 'click') return !isForSearch && isCommand(target)
  if (form) return form.contains(target)
  const other = target.closest<Written>(WRITTEN_IN)
  if (isForSearch && (!other || isSwitch(other))) return false
  let around = element.parentElement
  while (around && !around.querySelector(BUTTON)) around = around.parentElement
  return around?.contains(target) === true
}

function giveBack(element: Written, { value, earlier }: WrittenText): void {
  // Many a page sends its form, or goes elsewhere, when it is told of a choice.
  if (isSwitch(element)) element.checked = value === 'true'
  else if (element instanceof HTMLSelectElement) {
    if ([...element.options].some(option => option.value === value)) element.value = value
  } else {
    if (isField(element)) element.value = value
    // Keeps all but scripts: as text, what was harmless in the page need not be so any more.
    else element.setHTML(value, { sanitizer: {} })
    if (earlier !== undefined) untold.set(element, textIn(element))
  }
}

function recall({ url, written, place, text: told, isUnsaved = false }: PageMemory): void {
  // The page may have been on its way to another one, with fields of its own.
  if (url !== withoutFragment(location.href)) return
  const { href } = location
  const awaited = new Set(written)
  returnTo(place)
  whileLoading(isLast => {
    if (location.href !== href) return
    // Its script can have begun with another person or another step than the user was at.
    const isSame = () => told === undefined || pageText() === told
    const marked = awaited.size > 0 && isSame() ? byMark() : undefined
    for (const each of awaited) {
      const alike = marked?.get(each.mark) ?? []
      const element = alike.length === each.count ? alike[each.index] : undefined
      if (!element || !fromHTML.has(element)) continue
      const text = textIn(element)
      const isPast = text === each.earlier || (isLast && text === each.initial)
      // Once that is sent, the field is empty again.
      const isNewer = edited.has(element) || text === each.value
      if (isPast || isNewer) awaited.delete(each)
      // A script may be about to fill in the field.
      if (isNewer || !isPast) continue
      before.set(element, text)
      if (each.earlier !== undefined) edited.add(element)
      giveBack(element, each)
    }
    if (!isUnsaved || hasWorkBack || untold.size === 0) return
    hasWorkBack = true
    for (const text of untold.values()) if (isKept(text)) keptBefore.add(text)
    send({ type: 'hasWorkBack' })
    // The page itself would let go a text that it knows nothing of.
    addEventListener('beforeunload', event => hasUntoldWork() && event.preventDefault())
  })
}

/**
 * Where an empty page of ours had stood in for this one, the engine holds on to its body, and would not find the place again
 * the next time. After a step of a script's it holds on to what is in sight.
 */
function holdOnToPlace(): void {
  if (loadType() === 'navigate') return
  const step = () => {
    const { scrollX: left, scrollY: top } = window
    scrollTo({ left, top: top - 1, behavior: 'instant' })
    scrollTo({ left, top, behavior: 'instant' })
  }
  document.addEventListener('scroll', step, { capture: true, once: true })
}

/** Carries the page's state over to the new load that another window, another engine or a reopened tab needs. */
export function watchMemory(): void {
  document.addEventListener(
    'readystatechange',
    () => {
      for (const each of document.querySelectorAll<Written>(WRITTEN_IN)) fromHTML.add(each)
    },
    { once: true },
  )
  watchReading()
  const isWritten = (target: EventTarget | null): target is Written =>
    target instanceof HTMLElement && target.matches(WRITTEN_IN)
  addEventListener(
    'input',
    ({ target, isTrusted }) => {
      if (isTrusted && isWritten(target)) edited.add(target)
    },
    true,
  )
  const look = ({ target }: Event) => {
    if (!isWritten(target)) return
    if (!before.has(target)) before.set(target, heldByPage(target))
    if (target.matches('[type=password]')) secret.add(target)
  }
  for (const type of ['focusin', 'pointerdown', 'beforeinput']) addEventListener(type, look, true)
  for (const type of ['pointerdown', 'keydown', 'click']) addEventListener(type, tellPage, true)
  holdOnToPlace()
  if (loadType() !== 'navigate') {
    send({ type: 'comesBack', key: navigation.currentEntry?.key ?? '', isReload: loadType() === 'reload' })
  }
  // Not every way out of a page is told as one.
  addEventListener('beforeunload', tellState)
  receive('remember', ({ isMove }) => remember(isMove))
  receive('recall', ({ memory }) => recall(memory))
  receive('hasSent', ({ text }) => noteSent(text))
  receive('returnTo', ({ place }) => returnTo(place, () => history.scrollRestoration === 'auto'))
}
