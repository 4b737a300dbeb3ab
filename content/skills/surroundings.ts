import { HEADINGS, isBox } from './controls.ts'
import { LINE_LENGTH, linesOf, oneLine } from './describe.ts'
import { isDate, isLasting, isMonth, withoutCount } from './kindsOfText.ts'
import { isPasswordField, isSensitiveField } from './secrets.ts'

/** What is in them is no part of what a row says. */
const VALUES = 'select, textarea, [contenteditable], script, style'
const CONTROLS = `button, [role="button"], [role="tab"], ${VALUES}`
const TEXT_FIELDS = ['text', 'search', 'email', 'url', 'tel'].map(type => `[type="${type}"]`).join()
const WRITTEN = `input:is(:not([type]), ${TEXT_FIELDS}), textarea`
const NAMING = `button, [role="button"], select, ${WRITTEN}`
const CHOSEN_TAB = '[role="tab"][aria-selected="true"]'
/** What opens a menu can say what was last chosen there. */
const OPENERS = `summary, [aria-expanded="true"]:not([aria-haspopup]), ${CHOSEN_TAB}`

export const isBefore = (one: Node, other: Node) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0

/** The cells that begin in a row above and reach into this one: a customer beside each of their invoices. */
function cellsFromAbove(row: Element): Element[] {
  if (!(row instanceof HTMLTableRowElement)) return []
  const rows = row.closest('table')?.rows
  // Above the first full row can be a title, and a head that names no column for the buttons.
  const counts = [0, 1, 2].map(index => rows?.[index]?.cells.length ?? 0)
  // It has fewer cells then. To look for them from each row of a long table would take seconds.
  if (row.cells.length >= Math.max(...counts)) return []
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
  if (!(control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement))
    return linesOf(control)[0] ?? ''
  // It counts as edited only once it is left.
  const isTyped = control === document.activeElement || control.matches(':user-valid, :user-invalid')
  // A saved login may be filled in by now, and is not yet at the replay.
  const isOfLogin = [...(control.form?.elements ?? [])].some(isPasswordField)
  return isTyped || isOfLogin || isPasswordField(control) || isSensitiveField(control) ? '' : control.value
}

/** The name of a row can stand on a button, in a field or in a list: it is the first that its other controls say. */
export function namesOnControls(row: Element, controls: ReadonlySet<Element>): string[] {
  // Fields without a label are all alike, also the one with the name.
  const others = [...row.querySelectorAll(NAMING)].filter(
    each => each.matches(WRITTEN) || !controls.has(each),
  )
  return others.map(each => oneLine(heldBy(each)).slice(0, LINE_LENGTH)).filter(isLasting)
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

export const nameIn = (heading: Element): string =>
  withoutCount(linesOf(heading).filter(isLasting).join(' ')).slice(0, LINE_LENGTH)

const isAlike = (one: Element, other: Element) =>
  one.localName === other.localName && one.classList[0] === other.classList[0]

/** What the part of the page is called that an element belongs to, if that lasts. */
export function headingOf(element: Element): string {
  let part = element.parentElement
  while (part && !part.querySelector(HEADINGS)) part = part.parentElement
  const heading = part?.querySelector(HEADINGS)
  return heading ? nameIn(heading) : ''
}

/** The heading of the list or the part of the page that a row is in. */
export function headingAbove(row: Element): Element | undefined {
  for (let at = row; at.parentElement; at = at.parentElement) {
    const siblings = [...at.parentElement.children]
    const before = siblings.slice(0, siblings.indexOf(at))
    // Not that of another card, which may be gone tomorrow.
    const head = before.find((each, index) => index === 0 && !isAlike(each, at))
    const heading = before.findLast(each => each.matches(HEADINGS)) ?? head?.querySelector(HEADINGS)
    if (heading) return heading
  }
  return undefined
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
  let tuesday = ''
  while (texts.previousNode()) {
    const line = oneLine((texts.currentNode as Text).data)
    if (!isMonth(line) || texts.currentNode.parentElement?.matches('option:not(:checked)')) continue
    // In French, Italian and Spanish it heads a column of days.
    if (!/^mar\.?$/i.test(line)) return line
    tuesday = line
  }
  return tuesday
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
