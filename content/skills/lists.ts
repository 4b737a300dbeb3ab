import { hasPeers } from './controls.ts'
import { isVisible, ownText } from './describe.ts'

/** Whether a part lies over the page while the focus is in a field elsewhere, as a list of suggestions does. */
export function isInOpenList(part: Element): boolean {
  const field = document.activeElement
  if (!(field instanceof HTMLInputElement)) return false
  let layer: Element | null = part
  while (layer && !/absolute|fixed/.test(getComputedStyle(layer).position)) layer = layer.parentElement
  return layer !== null && !layer.contains(field)
}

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
    each => ownText(each) === text && isVisible(each) && isInOpenList(each),
  )
