import type { StepTarget } from '../../messages/skills.ts'
import { isVisible, oneLine, ownText, renderedText } from './describe.ts'

const MARKS = ['type', 'role', 'name', 'aria-label', 'placeholder', 'title']
/** A recorded text has up to 300 characters. */
const LINE_LENGTH = 99
const MAX_LINES = 3

/** The tags from an element up to the root, which are the same in all rows of a list. */
function wayUp(element: Element): string {
  let way = ''
  for (let at: Element | null = element; at; at = at.parentElement) way += `${at.localName} `
  return way
}

/** The elements that a replay could know from this one by nothing but their place. A page may have thousands. */
function likesOf(element: Element): Element[] {
  // The engine goes through the whole page for each control that is asked for its labels.
  const labels = new Map([...document.getElementsByTagName('label')].map(each => [each.control, each]))
  const looksOf = (each: Element) =>
    JSON.stringify([
      ...MARKS.map(name => each.getAttribute(name)),
      each instanceof HTMLInputElement ? ownText(each) : each.textContent,
      labels.get(each as HTMLElement)?.textContent,
      wayUp(each),
    ])
  const looks = looksOf(element)
  return [...document.getElementsByTagName(element.localName)].filter(
    each => each !== element && looksOf(each) === looks && isVisible(each),
  )
}

/** The cells of a table's row count as lines. */
const linesOf = (row: Element): string[] =>
  renderedText(row)
    .split(/[\n\t]/)
    .map(line => oneLine(line).slice(0, LINE_LENGTH))
    .filter(Boolean)

/** Also where it is hidden now, as what only the row under the pointer shows. */
const hasLine = (row: Element, line: string) =>
  linesOf(row).includes(line) ||
  [...row.querySelectorAll('*')].some(({ textContent }) => oneLine(textContent) === line)

/** What the thing of a row is called, if the page says so; `element` is the one that is worked there. */
function nameOf(row: Element, element: Element): string | undefined {
  for (const kind of ['h1, h2, h3, h4, h5, h6, [role="heading"]', 'a[href]']) {
    const names = [...row.querySelectorAll(kind)].filter(each => !each.contains(element))
    const name = names.map(each => oneLine(renderedText(each)).slice(0, LINE_LENGTH)).find(Boolean)
    if (name) return name
  }
  return undefined
}

/** The first lines that no other row has, its name before all. */
function tellingLines(row: Element, others: Element[], element: Element): string[] {
  // What the user has written there is not there at the next replay.
  const written = [...row.querySelectorAll('[contenteditable]')].flatMap(linesOf)
  const lines = linesOf(row).filter(line => !written.includes(line))
  // A mere number can be the row's place in the list, or a price.
  const worded = lines.filter(line => /\p{L}/u.test(line))
  const telling = new Set<string>()
  for (const line of [nameOf(row, element), ...(worded.length > 0 ? worded : lines)]) {
    if (line && !others.some(other => hasLine(other, line))) telling.add(line)
    if (telling.size === MAX_LINES) break
  }
  return [...telling]
}

const levelsBetween = (element: Element, row: Element): number =>
  element === row ? 0 : 1 + levelsBetween(element.parentElement!, row)

/** What tells the row of an element from others, and how far up that is. */
export function describeRow(element: Element): Pick<StepTarget, 'row' | 'up'> {
  // One with a number may count the rows.
  if (/^[A-Za-z_-]+$/.test(element.id)) return {}
  let rows = [element, ...likesOf(element)]
  if (rows.length === 1) {
    // Others can come to the list before the next replay.
    const row = element.parentElement?.closest('li, tr, [role="listitem"], [role="row"]')
    const name = row && nameOf(row, element)
    return name ? { row: name, up: String(levelsBetween(element, row)) } : {}
  }
  for (let up = 0; rows.length > 1; up++) {
    const parents = [...new Set(rows.map(row => row.parentElement!))]
    // Below the level where they meet, each has a row of its own.
    const lines = parents.length < rows.length ? tellingLines(rows[0]!, rows.slice(1), element) : []
    if (lines.length > 0) return { row: lines.join('\n'), up: String(up) }
    rows = parents
  }
  return {}
}

function rowOf(element: Element, up: number): Element | undefined {
  let row: Element | null = element
  for (let level = up; level > 0 && row; level--) row = row.parentElement
  return row ?? undefined
}

/** How many of the lines a row still has: its name, or else most of them, as a badge or a date may be another's now. */
function likeness(row: Element, element: Element, lines: readonly string[]): number {
  const now = linesOf(row)
  const kept = lines.filter(line => now.includes(line)).length
  return kept > lines.length / 2 || nameOf(row, element) === lines[0] ? kept : 0
}

/** Those of like elements that are in the row with the recorded words. Where two rows have as many, it could be either. */
export function inOwnRow(elements: Element[], { row: recorded, up }: StepTarget): Element[] {
  if (!recorded) return elements
  const lines = recorded.split('\n')
  const rows = new Map<Element, number>()
  for (const element of elements) {
    const row = rowOf(element, Number(up))
    if (row && !rows.has(row)) rows.set(row, likeness(row, element, lines))
  }
  const most = Math.max(...rows.values())
  const [own, ...others] = [...rows.keys()].filter(row => rows.get(row) === most)
  return most > 0 && others.length === 0 ? elements.filter(each => rowOf(each, Number(up)) === own) : []
}
