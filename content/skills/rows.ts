import type { StepTarget } from '../../messages/skills.ts'
import { hasPeers, isAction, isField, isListed, LISTED, likesOf } from './controls.ts'
import { ancestor, isVisible, linesOf, linkAddress, ownText } from './describe.ts'
import { isDate, isLasting } from './kindsOfText.ts'
import {
  groupOf,
  headingAbove,
  headingOf,
  isBefore,
  lineBeside,
  monthAbove,
  nameIn,
  namesOnControls,
  openerOf,
  spotIn,
  textBeside,
  wordsOf,
} from './surroundings.ts'

/**
 * A control is worked only in the one row that says the same as when it was recorded, but for prices, dates and counts
 * behind its name. Where only those tell the row from another, they must be the same, too. Where no row says it, or
 * more than one, the agent takes over.
 */
type RowMarks = Pick<StepTarget, 'row' | 'up' | 'group' | 'spot'>

/** A recorded field has up to 300 characters. */
const MAX_LENGTH = 300
/** A part of the page that says more is not about one thing. */
const MAX_TEXTS = 10
const MAX_BESIDE = 3
/** What stands around the content of each page. */
const FRAME = 'nav, :is(header, footer):not(:is(main, article, section) *)'

/** The rows of like controls, each as many levels up. */
const rowsOf = (controls: Iterable<Element>, up: number): Set<Element> =>
  new Set([...controls].flatMap(each => ancestor(each, up) ?? []))

/** What a row says beside its controls: what lasts, and all of it. "10:30" is the name in "10:30 Free". */
function saidBy(
  row: Element,
  controls: ReadonlySet<Element>,
  [onControl = ''] = namesOnControls(row, controls),
): string[] {
  const words = [...new Set([onControl, ...wordsOf(row, controls)])].filter(Boolean)
  const name = words.findIndex(isLasting)
  const lasting = words.filter((line, index) => index < name || isLasting(line))
  return [lasting, words].map(lines => lines.join('\n').slice(0, MAX_LENGTH))
}

/** What tells a row from the others that have such a control, unless nothing does. */
function describeAmong(
  part: Element,
  element: Element,
  controls: ReadonlySet<Element>,
): RowMarks | undefined {
  const [, said = ''] = saidBy(part, controls)
  // Beside the only one of its kind, a price or a count alone is news.
  const isNews = (line: string) => line === '' || (controls.size === 1 && !isLasting(line) && !isDate(line))
  if (said.split('\n').every(isNews)) return undefined
  // A list around its only row says the same, until there are more.
  let up = 1
  while (saidBy(ancestor(element, up)!, controls)[1] !== said) up++
  const row = ancestor(element, up)!
  const rows = rowsOf(controls, up)
  // Some buttons show only in the row under the mouse, and some lists only on a phone.
  const others = [...rows].filter(each => !each.contains(row) && !row.contains(each) && isVisible(each))
  // A button that says the same in each row names none, and some come only with the mouse.
  const [name] = namesOnControls(row, controls)
  const names = others.flatMap(other => namesOnControls(other, controls)[0] ?? [])
  const isOnControl = others.length === 0 || names.some(other => other !== name)
  const say = (each: Element) => saidBy(each, controls, isOnControl ? undefined : [])
  const [lasting = '', all = ''] = say(row)
  if (all === '') return undefined
  const alike = others.filter(other => say(other)[0] === lasting)
  const isNamed = lasting !== '' && alike.length === 0
  // Of days, and of rows that say the same, only what is written above tells which these are.
  const aboveOf = (each: Element) => (isNamed ? '' : monthAbove(each, all) || groupOf(each, rows))
  const above = aboveOf(row)
  if (alike.some(other => say(other)[1] === all && aboveOf(other) === above)) return undefined
  // "api" of "Production" can have the button tomorrow, and another order be shown around "Actions".
  const heading = isNamed && headingAbove(row)
  // What stands above a list can as well greet the user.
  const isOfThing = heading && !(heading.matches('h1') && (controls.size > 1 || part.matches(LISTED)))
  const title = isOfThing ? nameIn(heading) : ''
  const group = [...new Set([openerOf(row), above, title])].filter(Boolean).join('\n')
  // Where a row has several, as for each day of a week, the others can be gone by the next replay.
  const spot = controls.size > rows.size && spotIn(row, element)
  return { row: isNamed ? lasting : all, up: String(up), ...(group && { group }), ...(spot && { spot }) }
}

/** Whether the texts before a control, or behind a box, are those lines. Any can stand where a line is empty. */
const isBeside = (element: Element, lines: readonly string[]) =>
  lines.every((line, index) => line === '' || lineBeside(element, lines.length - index) === line)

/** Some lists have no element around each of their rows: there, the texts since the row before name it. */
function describeBeside(element: Element, likes: readonly Element[]): RowMarks {
  const lines: string[] = []
  while (lines.length < MAX_BESIDE && !(likes.length === 0 && lines.some(isLasting))) {
    const text = textBeside(element, lines.length + 1)
    const isBeyond = (each: Element) => text && isBefore(text, each) === isBefore(each, element)
    if (!text || likes.some(isBeyond)) break
    lines.unshift(lineBeside(element, lines.length + 1))
  }
  if (lines.length === 0) return {}
  const lasting = lines.map(line => (isLasting(line) ? line : ''))
  const isNamed = lasting.some(Boolean) && !likes.some(each => isBeside(each, lasting))
  return { row: (isNamed ? lasting : lines).join('\n'), up: String(-lines.length) }
}

/** Whether a part is most of the page, or what all pages of the site have. */
function isOfPage(part: Element): boolean {
  const [title, another] = document.querySelectorAll('h1')
  const hasTitle = title !== undefined && !another && part.contains(title)
  return part.matches(`body, main, ${FRAME}`) || (hasTitle && !isListed(part))
}

/** What can be the row of a control, the likeliest first. */
function rowsAround(element: Element, likes: readonly Element[]): Element[] {
  const around: Element[] = []
  for (let at = element.parentElement; at && !isOfPage(at); at = at.parentElement) around.push(at)
  const isLargest = (part: Element) =>
    likes.some(each => part.parentElement?.contains(each) && !part.contains(each))
  const rows = around.filter(part => isListed(part) || isLargest(part))
  if (likes.length > 0 || !isAction(element) || element.closest(FRAME)) return rows
  // The only one of its kind concerns the part of the page around it, as long as that is about one thing.
  const isOfThing = (part: Element) =>
    linesOf(part).length <= MAX_TEXTS &&
    wordsOf(part, new Set([element])).some(line => isLasting(line) || isDate(line))
  const parts = around.filter(part => !part.querySelector(LISTED) && isOfThing(part))
  const part = parts.findLast(hasPeers) ?? parts.at(-1)
  return part ? [...rows, part] : rows
}

/** What tells the row of a control from others, and where that is. */
export function describeRow(element: Element): RowMarks {
  const isOfThing = isAction(element) || isField(element)
  const address = isOfThing ? '' : linkAddress(element)
  // A menu at the top and one at the bottom can have the same link.
  const likes = likesOf(element).filter(each => !address || linkAddress(each) !== address)
  if (likes.length === 0) {
    const month = monthAbove(element, ownText(element))
    if (month || !isOfThing) return month ? { group: month } : {}
  }
  const controls = new Set([element, ...likes])
  for (const row of rowsAround(element, likes)) {
    const marks = describeAmong(row, element, controls)
    if (marks) return marks
  }
  // Buttons can have a table's row of their own, below the one that they are about.
  if (likes.length > 0 || (isAction(element) && element.closest('tr'))) return describeBeside(element, likes)
  // In a part that says much, its heading tells what "Cancel" is about.
  const heading = isAction(element) && !element.closest(FRAME) && headingOf(element)
  return heading ? { group: heading } : {}
}

/** Those of like controls that are in the recorded row. */
export function inOwnRow(elements: Element[], { row: recorded, up, group, spot }: StepTarget): Element[] {
  const [element] = elements
  if (!element || !(recorded || group)) return elements
  if (!recorded)
    return elements.filter(each => (monthAbove(each, ownText(each)) || headingOf(each)) === group)
  const controls = new Set([...elements, ...likesOf(element)])
  const levels = Number(up)
  if (levels < 0) {
    const own = [...controls].filter(each => isBeside(each, recorded.split('\n')))
    return own.length === 1 ? elements.filter(each => each === own[0]) : []
  }
  const rows = rowsOf(controls, levels)
  const [name] = recorded.split('\n')
  // The replay has written into some by now.
  const nameOn = (row: Element) => namesOnControls(row, controls).filter(each => each === name)
  const isInGroup = (row: Element) => {
    if (!group) return true
    const heading = headingAbove(row)
    const above = [openerOf(row), monthAbove(row, recorded) || groupOf(row, rows), heading && nameIn(heading)]
    return group.split('\n').every(line => above.includes(line))
  }
  const isOwn = (row: Element) =>
    saidBy(row, controls, nameOn(row)).includes(recorded) &&
    isInGroup(row) &&
    (isVisible(row) || elements.some(each => row.contains(each)))
  const [own, another] = [...rows].filter(isOwn)
  if (!own || another) return []
  const isInSpot = (each: Element) => !spot || spotIn(own, each) === spot.trimEnd()
  return elements.filter(each => ancestor(each, levels) === own && isInSpot(each))
}
