// biome-ignore-all lint/performance/useDomNodeTextContent: a list may have thousands of rows
import { oneLine } from '../../ext/cleanText.ts'
import type { StepTarget } from '../../messages/skills.ts'
import { controlOf } from './boxes.ts'
import { FIELDS, HEADINGS, isBox, isLink, isListed } from './controls.ts'
import { isVisible, linkAddress, ownText, withoutNumbers } from './describe.ts'
import { isName } from './kindsOfText.ts'
import { isDay } from './rows.ts'
import { FRAME } from './surroundings.ts'

/**
 * Since when the things of a page have been there. What has come after a text may be what that has found: another text finds
 * something else.
 */
interface Seen {
  since: number
  isShown: boolean
  /** What a row says: some pages put another thing into the same row. A form changes as it is filled in. */
  words: string
  /** How many parts a list shows: a search can leave some out. */
  count: number
}

const MENU = `${FRAME}, [role="navigation"], [role="tablist"], [role^="menu"]`
const MENU_CLASS = /(?:^|[-_])(?:nav|navbar|menu|tabs|breadcrumbs?|pagination)$/i

const loadedAt = Date.now()
let seen = new WeakMap<Element, Seen>()
/** When the user first wrote in a field, and when in any field for the last time. */
let begun = new WeakMap<Element, number>()
let lastBegun = loadedAt
let hasLooked = false
/** What the user has clicked since. */
let clicked: 'nothing' | 'something' | 'what opens' = 'nothing'

export function forgetSeen(): void {
  seen = new WeakMap()
  begun = new WeakMap()
  lastBegun = loadedAt
  hasLooked = false
  clicked = 'nothing'
}

const countIn = (part: Element) =>
  [...part.children].some(isListed) ? [...part.children].filter(isVisible).length : 0

/** A part as it is now. */
function lookAt(part: Element): Seen {
  const before = seen.get(part)
  const isShown = isVisible(part)
  const isRow = isListed(part) && part.querySelector(FIELDS) === null
  const words = isRow ? withoutNumbers(part.textContent) : ''
  const count = countIn(part)
  if (before?.isShown !== isShown || before.words !== words || before.count > count)
    return { since: lastBegun, isShown, words, count }
  before.count = count
  return before
}

function look(): void {
  hasLooked = true
  for (const part of document.getElementsByTagName('*')) seen.set(part, lookAt(part))
}

/** To be called before the user's first letter. */
export function noteBegin(field: Element): void {
  look()
  lastBegun = Date.now()
  clicked = 'nothing'
  if (!begun.has(field)) begun.set(field, lastBegun)
}

export const begunAt = (field: Element): number => begun.get(field) ?? lastBegun

/** To be called before the page hears of a click. */
export function noteOpening(opens: boolean): void {
  if (opens || !hasLooked) look()
}

/** What comes next can be a menu that the click has opened. */
export function noteClick(opens: boolean): void {
  clicked = opens ? 'what opens' : 'something'
}

function rowAround(element: Element): Element | undefined {
  let at: Element | null = element
  while (at && !isListed(at)) at = at.parentElement
  return at ?? undefined
}

const isInMenu = (element: Element) =>
  element.closest(MENU) !== null ||
  [...(element.closest('ul, ol')?.classList ?? [])].some(name => MENU_CLASS.test(name))

/** A form names nothing but its fields. */
function namesThing(row: string): boolean {
  const labels = [...document.querySelectorAll('label, legend')].map(ownText)
  return row.split('\n').some(line => !labels.some(label => label.startsWith(line)))
}

/** Whether a control belongs to one of many things, or is its name. Any other is the page's own, such as "Save". */
function isOfThing(element: Element, { row }: StepTarget): boolean {
  if (row) return namesThing(row)
  if (isDay(element) || isBox(controlOf(element))) return false
  // "/people/12", but not "/people/12/print"
  if (isLink(element) && /\/[^/?]*\d[^/?]*$/.test(linkAddress(element))) return true
  const text = ownText(element)
  const isNameOfRow = oneLine(rowAround(element)?.textContent ?? '').startsWith(text || '\n')
  const isDrawn = !element.matches('a, button, input, label, summary, [role]')
  return isNameOfRow || element.closest(HEADINGS) !== null || (isDrawn && isName(text))
}

/** Since when a thing has been there that the user is working with. Nothing for all else. */
export function thingSince(element: Element, el: StepTarget): { cameAt?: number } {
  const row = rowAround(element)
  const parts = [element, row, row?.parentElement].flatMap(each => each ?? [])
  // What is written in a field can change its row.
  const isWritten = begun.has(element)
  const now = parts.map(part => (isWritten && seen.get(part)) || lookAt(part))
  const cameAt = Math.max(...now.map(({ since }) => since))
  const isNew = parts.some((part, at) => seen.get(part) !== now[at])
  const wasHidden = seen.get(element)?.isShown === false
  const isOpened = isNew && (clicked === 'what opens' || (clicked === 'something' && wasHidden))
  const isOfMenu = isOpened || (cameAt === loadedAt && isInMenu(element))
  return !isOfMenu && isOfThing(element, el) ? { cameAt } : {}
}
