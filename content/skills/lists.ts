import { hasPeers } from '../pageElements/controls.ts'
import { isVisible, ownText } from '../pageElements/describe.ts'

const hasHand = (part: Element) => getComputedStyle(part).cursor === 'pointer'

function layerAround(part: Element): Element | null {
  let layer: Element | null = part
  while (layer && !/absolute|fixed/.test(getComputedStyle(layer).position)) layer = layer.parentElement
  return layer
}

/** Whether a part lies over the page while the focus is in a field elsewhere, as a list of suggestions does. */
export function isInOpenList(part: Element): boolean {
  const { activeElement: focused, body } = document
  if (!focused || focused === body) return false
  if (focused instanceof HTMLInputElement) return layerAround(part)?.contains(focused) === false
  // A calendar takes the focus from its field with the first click in it, and a dialog as it opens.
  const layer = layerAround(focused)
  return hasHand(part) && layer?.contains(part) === true && !layer.closest('dialog, [aria-modal="true"]')
}

/** What the mouse alone shows to be one thing to click. */
function wholeWithHand(part: Element): Element | undefined {
  if (!hasHand(part)) return undefined
  let whole = part
  while (whole.parentElement && hasHand(whole.parentElement)) whole = whole.parentElement
  // Some sites give it to the whole page.
  return whole.contains(document.body) ? undefined : whole
}

/** Such a part of an open list or calendar, as an arrow. */
export const partWithHand = (part: Element): Element | undefined =>
  isInOpenList(part) ? wholeWithHand(part) : undefined

/** The field of a list that lies behind what is drawn for it, and is the only control there. */
export function fieldDrawnBy(part: Element): Element | undefined {
  const [field, another] = wholeWithHand(part)?.querySelectorAll('a, button, input, select, [role]') ?? []
  return !another && field?.matches('[role="combobox"]') ? field : undefined
}

/** Such a part of the page itself, as a person in a list. What opens a list is a step once something is chosen there. */
export function unmarkedControl(part: Element): Element | undefined {
  if (part.closest('select, :read-write, [role="combobox"], [aria-haspopup]') || isInOpenList(part))
    return undefined
  return fieldDrawnBy(part) ? undefined : wholeWithHand(part)
}

/** Whether a row without any mark can be clicked, in an open list or in the page itself. */
export const isUnmarkedRow = (row: Element): boolean => isInOpenList(row) || unmarkedControl(row) === row

/** Many a page marks what is under the pointer or has the focus. */
const withoutPointer = (classes: string) =>
  classes
    .split(/\s+/)
    .filter(name => !/hover|focus/.test(name))
    .join(' ')

/** The classes that can tell whether a control is on. Those of a button change for other reasons, too. */
export function looksOf(element: Element): string {
  const classes = element.getAttribute('class') ?? ''
  const isButton = element.matches('button')
  return (isButton ? classes.match(STATES)?.join(' ') : withoutPointer(classes.slice(0, 300))) || 'none'
}

/** Older recordings have the marks of the pointer, too. */
export const looksLike = (element: Element, recorded: string): boolean =>
  looksOf(element) === (withoutPointer(recorded) || 'none')

/** Whether it takes up any room. */
export const isDrawn = (element: Element): boolean => {
  const { width, height } = element.getBoundingClientRect()
  return width > 0 && height > 0 && isVisible(element)
}

const STATES = /\b(?:active|checked|enabled|on|pressed|selected)\b/g
const MARKED = ['[onclick]', '[role="option"]'].flatMap(mark => [mark, `${mark} *`]).join()

/** What can be a row without any mark, or all of the words in one. */
export const unmarkedRows = (tag: string): string => `${tag}:not(:has(li, ${tag}), ${MARKED})`

/** The row of an open list around a part that is no control. */
export function unmarkedRow(part: Element): Element | undefined {
  const item = part.closest('li')
  if (item?.matches(unmarkedRows('li')) && isInOpenList(item)) return item
  // What was typed can stand out in it.
  let row = part.closest(':not(b, strong, em, i, mark)')
  while (row && !ownText(row)) row = row.parentElement
  if (!row || !isInOpenList(row)) return undefined
  const text = ownText(row)
  const words = [row, ...row.querySelectorAll('*')].findLast(each => ownText(each) === text)!
  // Between the rows lies the list.
  const isRow = words.matches(unmarkedRows(words.localName)) && ![...words.children].some(hasPeers)
  return isRow ? words : undefined
}

/** The row of an open list that says just this. */
export const rowSaying = (text: string): Element | undefined =>
  [...document.querySelectorAll(`[role="option"], ${unmarkedRows('li')}, ${unmarkedRows('div')}`)].find(
    each => ownText(each) === text && isDrawn(each) && isInOpenList(each),
  )

/** From the edge of a field into the first row of its list. */
const ROW_DISTANCE = 16
const ROW_INDENT = 40

/** The rows right below and above a field. */
export function rowsBeside(field: Element): Element[] {
  const { left, top, bottom } = field.getBoundingClientRect()
  return [bottom + ROW_DISTANCE, top - ROW_DISTANCE].flatMap(
    y => document.elementFromPoint(left + ROW_INDENT, y)?.closest('li, [role="option"]') ?? [],
  )
}
