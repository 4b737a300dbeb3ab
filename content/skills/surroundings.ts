import { HEADINGS, isBox } from './controls.ts'
import { isVisible, LINE_LENGTH, linesOf, oneLine } from './describe.ts'
import { isCount, isMonth, isName, isPrice, isState } from './kindsOfText.ts'
import { isPasswordField, isSensitiveField } from './secrets.ts'

/** What has opened a part of the page names it, as a heading does. What opens a menu can say what was last chosen there. */
const MENUS = 'ul, ol, menu, [role="menu"], [role="listbox"]'
const OPENERS = `[aria-expanded="true"]:not([aria-haspopup], :has(+ :is(${MENUS}))), [role="tab"][aria-selected="true"]`
/** What they say can change with each click, and what is in fields with each visit. */
const CONTROLS = `:is(button, [role="button"], [role="tab"]):not(${OPENERS}), select, textarea, [contenteditable]`

export const isBefore = (one: Node, other: Node) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0

/** What a row says outside of its controls. One that shows only under the mouse says what it will then. */
export function textsIn(row: Element, element: Element, isLeftOut = (_each: Element) => false): string[] {
  const isHidden = isVisible(row) ? (each: Element) => !isVisible(each) : () => false
  return linesOf(row, each => each === element || each.matches(CONTROLS) || isHidden(each) || isLeftOut(each))
}

/** A badge comes and goes. */
export const namesIn = (row: Element, element: Element) =>
  textsIn(row, element).filter(line => !isPrice(line) && !isState(line) && !isCount(line))

/** The lines of the first heading above an element. */
export function headingOf(row: Element, element: Element): string[] {
  for (const each of row.querySelectorAll(HEADINGS)) {
    if (each.contains(element) || !isBefore(each, element) || !isVisible(each)) continue
    const lines = linesOf(each, part => part.matches(CONTROLS)).filter(line => isName(line) || isState(line))
    if (lines.length > 0) return lines
  }
  return []
}

/** What a row with no words of its own shows. */
export const picturesIn = (part: Element): string[] =>
  [...part.querySelectorAll('img')].map(({ alt, src }) => (alt || src).slice(-LINE_LENGTH))

/**
 * The name of a row can stand in its first field, and what the field asks for can tell it, too. What the user has
 * typed there can be another value at each run, and meant to be kept nowhere.
 */
export function textsOfField(row: Element, element?: Element): string[] {
  const field = row.querySelector<HTMLInputElement>('input:is(:not([type]), [type="text"])')
  if (!field || field === element || isPasswordField(field) || isSensitiveField(field)) return []
  const value = field.matches(':user-valid, :user-invalid') ? '' : field.value
  return [field.placeholder, value].map(text => oneLine(text).slice(0, LINE_LENGTH)).filter(Boolean)
}

/** All by which a row can be known. */
export const marksIn = (row: Element): string[] => [...linesOf(row), ...textsOfField(row), ...picturesIn(row)]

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

/** Whether a part of the page is open because something above it was clicked. */
export function isOpenedPart({ previousElementSibling: before }: Element): boolean {
  const openers = `summary, ${OPENERS}`
  return before !== null && (before.matches(openers) || before.querySelector(openers) !== null)
}

/** The nearest text above a row that is in none of the rows. */
export function groupOf(row: Element, rows: ReadonlySet<Element>): string {
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  texts.currentNode = row
  while (texts.previousNode()) {
    const line = oneLine((texts.currentNode as Text).data)
    let around = texts.currentNode.parentElement
    if (around?.closest('[role="tab"][aria-selected="false"]')) continue
    while (around && !rows.has(around)) around = around.parentElement
    if (around) texts.currentNode = around
    else if (line !== '') return line.slice(0, LINE_LENGTH)
  }
  return ''
}

/** A day in a calendar, which says its number alone, is one of the month that is written above it. */
export function monthAbove(element: Element, lines: readonly string[]): string {
  if (!lines.some(line => /^\d\d?$/.test(line))) return ''
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  texts.currentNode = element
  while (texts.previousNode()) {
    const line = oneLine((texts.currentNode as Text).data)
    if (isMonth(line)) return line.slice(0, LINE_LENGTH)
  }
  return ''
}
