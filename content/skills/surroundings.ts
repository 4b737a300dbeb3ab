import { HEADINGS, isBox } from './controls.ts'
import { LINE_LENGTH, linesOf, oneLine } from './describe.ts'
import { isDate, isLasting, isMonth, withoutCount } from './kindsOfText.ts'
import { isPasswordField, isSensitiveField } from './secrets.ts'

/** What is in them is no part of what a row says. */
const VALUES = 'select, textarea, [contenteditable], script, style'
const CONTROLS = `button, [role="button"], [role="tab"], ${VALUES}`
const NAMING = 'button, [role="button"], select, input:is(:not([type]), [type="text"])'
const CHOSEN_TAB = '[role="tab"][aria-selected="true"]'
/** What opens a menu can say what was last chosen there. */
const OPENERS = `summary, [aria-expanded="true"]:not([aria-haspopup]), ${CHOSEN_TAB}`

export const isBefore = (one: Node, other: Node) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0

/** The cells that begin in a row above and reach into this one: a customer beside each of their invoices. */
function cellsFromAbove(row: Element): Element[] {
  if (!(row instanceof HTMLTableRowElement)) return []
  // It has fewer cells then. To look for them from each row of a long table would take seconds.
  const [first] = row.closest('table')?.rows ?? []
  if (!first || row.cells.length >= first.cells.length) return []
  const tall = row.parentElement!.querySelectorAll<HTMLTableCellElement>(':scope > tr > [rowspan]')
  return [...tall].filter(cell => {
    const { rowIndex } = cell.parentElement as HTMLTableRowElement
    return rowIndex < row.rowIndex && row.rowIndex < rowIndex + cell.rowSpan
  })
}

/** What a row says and shows outside of its controls. */
export function wordsOf(row: Element, controls: ReadonlySet<Element>): string[] {
  const isControl = (each: Element) => controls.has(each) || each.matches(CONTROLS)
  const lines = [...cellsFromAbove(row), row].flatMap(part => linesOf(part, isControl))
  const pictures = [...row.querySelectorAll('img')].map(each => each.alt || (each.getAttribute('src') ?? ''))
  const shown = pictures.map(each => oneLine(each).slice(-LINE_LENGTH)).filter(Boolean)
  return [...new Set([...lines, ...shown])]
}

/** What the user has typed may be meant to be kept nowhere: only what the site has written into a field is said. */
function heldBy(control: Element): string {
  if (control instanceof HTMLSelectElement) return control.selectedOptions[0]?.text ?? ''
  if (!(control instanceof HTMLInputElement)) return linesOf(control)[0] ?? ''
  const isTyped = control.matches(':user-valid, :user-invalid')
  // A saved login may be filled in by now, and is not yet at the replay.
  const isOfLogin = [...(control.form?.elements ?? [])].some(isPasswordField)
  return isTyped || isOfLogin || isPasswordField(control) || isSensitiveField(control) ? '' : control.value
}

/** The name of a row can stand on a button, in a field or in a list: in the first of its other controls that says one. */
export function nameOnControl(row: Element, controls: ReadonlySet<Element>): string {
  // Fields without a label are all alike, also the one with the name.
  const others = [...row.querySelectorAll(NAMING)].filter(
    each => each.matches('input') || !controls.has(each),
  )
  return others.map(each => oneLine(heldBy(each)).slice(0, LINE_LENGTH)).find(isLasting) ?? ''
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

/** What the part of the page is called that an element belongs to, if that lasts. */
export function headingOf(element: Element): string {
  let part = element.parentElement
  while (part && !part.querySelector(HEADINGS)) part = part.parentElement
  const heading = part?.querySelector(HEADINGS)
  const said = heading ? withoutCount(linesOf(heading).filter(isLasting).join(' ')) : ''
  return said.slice(0, LINE_LENGTH)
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
    if (isMonth(line) && !texts.currentNode.parentElement?.matches('option:not(:checked)')) return line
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
