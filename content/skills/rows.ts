import type { StepTarget } from '../../messages/skills.ts'
import {
  FIELDS,
  HEADINGS,
  hasPeers,
  isAction,
  isBox,
  isField,
  isLink,
  isListed,
  LISTED,
  likesOf,
} from './controls.ts'
import { isVisible, linesOf, ownText } from './describe.ts'
import { isDate, isLasting, isName, isNewest, isPagesOwn, isPrice } from './kindsOfText.ts'
import {
  groupOf,
  headingOf,
  isBefore,
  isOpenedPart,
  lineBeside,
  marksIn,
  monthAbove,
  namesIn,
  picturesIn,
  textBeside,
  textsIn,
  textsOfField,
} from './surroundings.ts'

/** What is known of an element's row, to find it again among others. */
type RowMarks = Pick<StepTarget, 'row' | 'up' | 'at' | 'group' | 'spot'>

const MAX_LINES = 3
/** Of a row, with its buttons. */
const MAX_TEXTS = 10

const hasAll = (lines: readonly string[], wanted: readonly string[]) =>
  wanted.every(line => lines.includes(line))

const isNoPrice = (line: string) => !isPrice(line)

/** One of several tags or accounts is not what another is about. */
const isPeer = (each: Element, element: Element) =>
  each.parentElement === element.parentElement &&
  each.localName === element.localName &&
  each.className === element.className &&
  each.className !== '' &&
  isAction(each)

/** What a row without others says. What follows its button can be the button's submenu. */
function saidByOnly(row: Element, element: Element): string[] {
  const isBelow = (each: Element) => !isBox(element) && isBefore(element, each)
  const isOwn = (line: string) => !isPrice(line) && !isNewest(line, ownText(element))
  const above = textsIn(row, element, each => isBelow(each) || isPeer(each, element)).filter(isOwn)
  if (above.length > 0 || isLink(element) || !isAction(element)) return above
  const isOther = (each: Element) => each.matches('ul, ol, menu, [role="menu"]') || isPeer(each, element)
  return textsIn(row, element, isOther).filter(isOwn)
}

/** The first texts that say which thing a row is about. What several rows say is a state or a kind. */
function firstNames(own: readonly string[], others: readonly string[][]): string[] {
  const isUnique = (line: string) => !others.some(its => its.includes(line))
  // A number that stands first is the row's own, but for its place in the list. Further on, it is what changes.
  const isNumbered = [own, ...others].some(([first]) => first === '1')
  const isOwnNumber = (line: string) => !isNumbered && line === own[0] && /^\P{L}?\d+$/u.test(line)
  const unique = [...own.filter(isLasting), ...own.filter(isOwnNumber)].filter(isUnique)
  return [...new Set([...own.filter(isName).slice(0, 1), ...unique])].slice(0, 2)
}

/** What tells a row from others: its heading, or else its first names, and what else it takes. */
function tellingLines(row: Element, element: Element, others: readonly string[][]): string[] {
  const isAlone = others.length === 0
  const isOwn = (line: string) => isAlone || others.some(its => !its.includes(line))
  const isUnique = (line: string) => others.every(its => !its.includes(line))
  const heading = headingOf(row, element)
  const isNamed = heading.some(isOwn)
  if (isAlone && (isNamed || isField(element))) return heading
  const said = isAlone ? saidByOnly(row, element) : textsIn(row, element).filter(isNoPrice)
  const own = said.filter(isOwn)
  const written = own.length > 0 ? undefined : textsOfField(row, element).find(isUnique)
  if (written && !isAlone) return [written]
  // Only what is written above a group of such rows can tell it then.
  if (own.length === 0 && said.length > 0 && isAction(element)) return said.slice(0, 2)
  const telling = isNamed ? heading : firstNames(own, others)
  let alike = others.filter(its => hasAll(its, telling))
  for (const line of [...own.filter(isLasting), ...own]) {
    const left = alike.filter(its => its.includes(line))
    if (left.length < alike.length) telling.push(line)
    alike = left
  }
  return (telling.length > 0 ? telling : picturesIn(row)).slice(0, MAX_LINES)
}

/** Some lists have no element around each of their rows. */
function describeBeside(element: Element, likes: readonly Element[]): RowMarks {
  const lines: string[] = []
  for (let distance = 1; distance <= MAX_LINES; distance++) {
    const text = textBeside(element, distance)
    // Beyond the element before, it says what that is.
    const isBetween = (each: Element) => text && isBefore(text, each) === isBefore(each, element)
    if (!text || likes.some(isBetween)) break
    const line = lineBeside(element, distance)
    lines.unshift(isName(line) || isDate(line) ? line : '')
    const isTelling = isLasting(line) && likes.every(each => lineBeside(each, distance) !== line)
    if (isTelling) return { row: lines.join('\n'), up: String(-distance) }
  }
  return {}
}

function ancestor(element: Element, levels: number): Element | undefined {
  let at: Element | null = element
  for (let level = levels; level > 0 && at; level--) at = at.parentElement
  return at ?? undefined
}

/** The rows of like elements, each as many levels up. */
const rowsOf = (likes: readonly Element[], up: number): Set<Element> =>
  new Set(likes.flatMap(each => ancestor(each, up) ?? []))

/** Some buttons show only in the row under the mouse, and some lists only on a phone. */
const othersThan = (row: Element, rows: ReadonlySet<Element>): Element[] =>
  [...rows].filter(other => other !== row && !other.contains(row) && isVisible(other))

/** Whether a part of the page is about one thing, with the buttons that concern it. */
function isAboutOne(part: Element): boolean {
  if (part === document.body || part.closest('header, nav, footer') || part.querySelector(`h1, ${LISTED}`))
    return false
  if (hasPeers(part)) return true
  // Links stand side by side, as in a menu.
  const hasFewLinks = part.querySelectorAll('a').length <= 3
  return hasFewLinks && part.querySelectorAll(FIELDS).length <= 1 && linesOf(part).length <= MAX_TEXTS
}

/** A table's columns are known by their headings, but for a date there, and some cells by a name of their own. */
function namesOfCell(row: Element, element: Element): string[] {
  const cell = element.closest('td, th')
  const table = row.closest('table')
  if (!(cell instanceof HTMLTableCellElement) || !table || cell.parentElement !== row) return ['', '']
  const [heading = ''] = linesOf(table.rows[0]!.cells[cell.cellIndex] ?? cell)
  const column = isDate(heading) ? heading.replace(/\d.*/, '') : heading
  return [column, namesIn(cell, element).find(isLasting) ?? '']
}

/** Where in its row an element stands, as long as nothing there comes or goes. */
function spotIn(row: Element, element: Element): string {
  const places: string[] = []
  for (let at = element; at !== row && at.parentElement; at = at.parentElement) {
    const { children } = at.parentElement
    places.unshift(`${[...children].indexOf(at) + 1}/${children.length}`)
  }
  return [places.join(' '), ...namesOfCell(row, element)].join('\n')
}

/** What tells a row from the others that have such an element, unless nothing does. */
function describeAmong(row: Element, element: Element, rows: ReadonlySet<Element>): RowMarks | undefined {
  const said = new Map(othersThan(row, rows).map(other => [other, marksIn(other)]))
  const lines = tellingLines(row, element, [...said.values()])
  const likeRows = () => [...said].filter(([, its]) => hasAll(its, lines))
  const month = monthAbove(row, lines)
  const isGrouped = said.size > 0 ? likeRows().length > 0 : isOpenedPart(row)
  const above = month || (isGrouped ? groupOf(row, rows) : '')
  const inGroup = likeRows().filter(([other]) => (month || groupOf(other, rows)) === above)
  if (inGroup.length > 0) {
    // Of gift cards, only the amount tells one from another.
    const isOwn = (line: string) => isPrice(line) && !inGroup.some(([, its]) => its.includes(line))
    const amount = isAction(element) && textsIn(row, element).find(isOwn)
    if (!amount) return undefined
    lines.push(amount)
  }
  const [first] = lines
  if (first === undefined) return undefined
  const at = namesIn(row, element).indexOf(first)
  return {
    row: lines.join('\n'),
    ...(at >= 0 && { at: String(at) }),
    ...(above && { group: above }),
  }
}

/** What tells the row of an element from others, and where that is. */
export function describeRow(element: Element): RowMarks {
  const likes = likesOf(element)
  const isOfThing = likes.length === 0 && isAction(element) && !isPagesOwn(ownText(element))
  let row = element
  for (let up = 1; row.parentElement; up++) {
    row = row.parentElement
    const rows = rowsOf([element, ...likes], up)
    const isLargest = likes.some(each => ancestor(each, up + 1) === row.parentElement)
    const isRow = (isLargest || row.querySelector(HEADINGS) !== null) && othersThan(row, rows).length > 0
    // Also where it is the only one, others can come to the list before the next replay.
    const isKnown = isRow || isListed(row) || (isOfThing && isAboutOne(row))
    const marks = isKnown && describeAmong(row, element, rows)
    if (!marks) continue
    // Where a row has several, as for each day of a week, the others can be gone by the next replay.
    const hasSpots = (isAction(element) || isField(element)) && likes.length >= rows.size
    return { ...marks, up: String(up), ...(hasSpots && { spot: spotIn(row, element) }) }
  }
  const month = monthAbove(element, [ownText(element)])
  if (month) return { group: month }
  // Buttons can have a table's row of their own, below the one that they are about.
  const isBelow = isOfThing && element.closest('tr, [role="tabpanel"]') !== null
  return likes.length > 0 || isBelow ? describeBeside(element, likes) : {}
}

/** Those of like elements that are in the row with the recorded lines. Where two rows have them, it could be either. */
export function inOwnRow(elements: Element[], { row: recorded, up, at, group, spot }: StepTarget): Element[] {
  if (!recorded)
    return group ? elements.filter(each => monthAbove(each, [ownText(each)]) === group) : elements
  const levels = Number(up)
  const lines = recorded.split('\n')
  const isBeside = (element: Element) =>
    lines.every((line, index) => line === '' || lineBeside(element, -levels - index) === line)
  if (levels < 0) return elements.filter(isBeside)
  // Another row can speak of this one, as a spare part does.
  const isNamed = (row: Element, element: Element) =>
    at === undefined ||
    namesIn(row, element)[Number(at)] === lines[0] ||
    headingOf(row, element).includes(lines[0]!)
  const isInGroup = (row: Element, element: Element) =>
    group === undefined ||
    (monthAbove(row, lines) || groupOf(row, rowsOf([element, ...likesOf(element)], levels))) === group
  const rows = [...rowsOf(elements, levels)].filter(row => {
    const element = elements.find(each => ancestor(each, levels) === row)!
    return hasAll(marksIn(row), lines) && isNamed(row, element) && isInGroup(row, element)
  })
  // "Are you sure?" can stand in the row itself, with a button of the same name.
  const own = rows.filter(row => !rows.some(other => other !== row && row.contains(other)))
  const [only] = own
  if (!only || own.length > 1) return []
  // Older recordings have the place alone.
  const isInSpot = (each: Element) => spot === undefined || `${spotIn(only, each)}\n`.startsWith(`${spot}\n`)
  return elements.filter(each => ancestor(each, levels) === only && isInSpot(each))
}
