import type { StepTarget } from '../../messages/skills.ts'
import { isVisible, oneLine, ownText, renderedText } from './describe.ts'

const MARKS = ['type', 'role', 'name', 'aria-label', 'placeholder', 'title']
const LINE_LENGTH = 100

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

/** The first line that no other row has. */
function tellingLine(row: Element, others: Element[]): string | undefined {
  // What the user has written there is not there at the next replay.
  const written = [...row.querySelectorAll('[contenteditable]')].flatMap(linesOf)
  const lines = linesOf(row).filter(line => !written.includes(line))
  // A mere number can be the row's place in the list, or a price.
  const worded = lines.filter(line => /\p{L}/u.test(line))
  return [...worded, ...lines].find(line => !others.some(other => hasLine(other, line)))
}

/** Of an element that has its like in other rows: what tells its row from theirs, and how far up that is. */
export function describeRow(element: Element): Pick<StepTarget, 'row' | 'up'> {
  // One with a number may count the rows.
  if (/^[A-Za-z_-]+$/.test(element.id)) return {}
  let rows = [element, ...likesOf(element)]
  for (let up = 0; rows.length > 1; up++) {
    const parents = [...new Set(rows.map(row => row.parentElement!))]
    // Below the level where they meet, each has a row of its own.
    const line = parents.length < rows.length && tellingLine(rows[0]!, rows.slice(1))
    if (line) return { row: line, up: String(up) }
    rows = parents
  }
  return {}
}

export function isInRow(element: Element, { row, up }: StepTarget): boolean {
  if (!row) return true
  let at: Element | null = element
  for (let level = Number(up); level > 0 && at; level--) at = at.parentElement
  return at !== null && linesOf(at).includes(row)
}
