import { isBox } from './controls.ts'
import { LINE_LENGTH, linesOf, oneLine } from './describe.ts'
import { isDate, isLasting, isMonth, withoutCount } from './kindsOfText.ts'
import { isPasswordField, isSensitiveField } from './secrets.ts'

/** What is in them is no part of what a row says. */
const VALUES = 'select, textarea, [contenteditable], script, style'
const CONTROLS = `button, [role="button"], [role="tab"], ${VALUES}`
const CHOSEN_TAB = '[role="tab"][aria-selected="true"]'
/** What opens a menu can say what was last chosen there. */
const OPENERS = `summary, [aria-expanded="true"]:not([aria-haspopup]), ${CHOSEN_TAB}`

export const isBefore = (one: Node, other: Node) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0

/**
 * What a row says and shows outside of its controls, of which some come only with the mouse. But what stands first names
 * it, also on a button. Without any of that, what the site has written into its first field: what the user has typed
 * there may be meant to be kept nowhere.
 */
export function wordsOf(row: Element, controls: ReadonlySet<Element>): string[] {
  const linesWithout = (others: string) => linesOf(row, each => controls.has(each) || each.matches(others))
  const pictures = [...row.querySelectorAll('img')].map(each => each.alt || (each.getAttribute('src') ?? ''))
  const shown = pictures.map(each => oneLine(each).slice(-LINE_LENGTH)).filter(Boolean)
  const words = [...new Set([...linesWithout(VALUES).slice(0, 1), ...linesWithout(CONTROLS), ...shown])]
  if (words.length > 0) return words
  const field = row.querySelector<HTMLInputElement>('input:is(:not([type]), [type="text"])')
  const isSites = field && !controls.has(field) && !field.matches(':user-valid, :user-invalid')
  const isShown = isSites && !isPasswordField(field) && !isSensitiveField(field)
  return isShown && field.value ? [oneLine(field.value).slice(0, LINE_LENGTH)] : []
}

/** The text that stands so many texts before an element, or behind a box. */
export function textBeside(element: Element, distance: number): Text | undefined {
  const isSaid = ({ data, parentElement }: Text) => oneLine(data) !== '' && !parentElement?.closest(CONTROLS)
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT, node =>
    isSaid(node as Text) ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP,
  )
  texts.currentNode = element
  for (let left = distance; left > 0; left--)
    if (!(isBox(element) ? texts.nextNode() : texts.previousNode())) return undefined
  return texts.currentNode as Text
}

export const lineBeside = (element: Element, distance: number): string =>
  oneLine(textBeside(element, distance)?.data ?? '').slice(0, LINE_LENGTH)

/** What was clicked to open the part of the page around a row, or else the chosen tab above it. */
export function openerOf(row: Element): string {
  const nameOf = (opener: Element) => withoutCount(linesOf(opener).find(isLasting) ?? '')
  for (let part: Element | null = row; part; part = part.parentElement) {
    const before = part.previousElementSibling
    const opener = before?.matches(OPENERS) ? before : before?.querySelector(OPENERS)
    if (opener && linesOf(opener).join() === linesOf(before!).join()) return nameOf(opener)
  }
  const tab = [...document.querySelectorAll(CHOSEN_TAB)].findLast(each => isBefore(each, row))
  return tab ? nameOf(tab) : ''
}

/** The nearest text above a row that is in none of the rows. */
export function groupOf(row: Element, rows: ReadonlySet<Element>): string {
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  texts.currentNode = row
  while (texts.previousNode()) {
    const line = oneLine((texts.currentNode as Text).data)
    let around = texts.currentNode.parentElement
    while (around && !rows.has(around)) around = around.parentElement
    if (around) texts.currentNode = around
    else if (line !== '') return line.slice(0, LINE_LENGTH)
  }
  return ''
}

/** A day in a calendar, which says its number alone, is one of the month that is written above it. */
export function monthAbove(element: Element, said: string): string {
  if (!/^\d\d?$/m.test(said)) return ''
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  texts.currentNode = element
  while (texts.previousNode()) {
    const line = oneLine((texts.currentNode as Text).data)
    if (isMonth(line)) return line
  }
  return ''
}

/** Where in its row an element stands, as long as nothing there comes or goes, with its column and a name in its cell. */
export function spotIn(row: Element, element: Element): string {
  const places: string[] = []
  for (let at = element; at !== row && at.parentElement; at = at.parentElement) {
    const { children } = at.parentElement
    places.unshift(`${[...children].indexOf(at) + 1}/${children.length}`)
  }
  const cell = element.closest('td, th')
  if (!(cell instanceof HTMLTableCellElement) || cell.parentElement !== row) return places.join(' ')
  const [heading = ''] = linesOf(cell.closest('table')?.rows[0]?.cells[cell.cellIndex] ?? cell)
  const column = isDate(heading) ? heading.replace(/\d.*/, '') : heading
  const name = wordsOf(cell, new Set([element])).find(isLasting) ?? ''
  return [places.join(' '), column, name].join('\n').trimEnd()
}
