import type { Match, Piece } from './matches.ts'

/** A field's own range, which newer engines have. */
type WithValueRange = { createValueRange?(from: number, to: number): Range }

/** Chromium's own: to the middle, but no further than needed for what is half in sight. */
type CanScrollIfNeeded = Element & { scrollIntoViewIfNeeded(): void }

/** Nothing for a field whose text the engine does not let us point into. */
export function rangeOf({ node, from, to }: Piece): Range | undefined {
  if (node instanceof Text) {
    const range = new Range()
    range.setStart(node, Math.min(from, node.length))
    range.setEnd(node, Math.min(to, node.length))
    return range
  }
  // What an empty field shows is its placeholder.
  if ('value' in node && node.value === '') return undefined
  try {
    return (node as WithValueRange).createValueRange?.(from, to)
  } catch {
    return undefined
  }
}

const boxOf = (piece: Piece): DOMRect => (rangeOf(piece) ?? (piece.node as Element)).getBoundingClientRect()

/** From the inside out, as they are drawn. */
export function holdersOf({ node }: Piece): Element[] {
  const parentOf = (child: Text | Element): Element | undefined =>
    child.assignedSlot ?? child.parentElement ?? (child.parentNode as ShadowRoot | null)?.host
  const holders: Element[] = []
  for (let each = node instanceof Text ? parentOf(node) : node; each; each = parentOf(each))
    holders.push(each)
  return holders
}

/** Left without a layout for as long as it is far from the screen. */
const isSkipped = (holder: Element) =>
  holder.checkVisibility() && !holder.checkVisibility({ contentVisibilityAuto: true })

/** Measures the nearest box that is laid out: the engine would lay out all that it has skipped to measure it. */
function isAboveScreen([piece]: Match): boolean {
  const holders = holdersOf(piece)
  const outermostSkipped = holders.findLastIndex(isSkipped)
  const box = outermostSkipped < 0 ? boxOf(piece) : holders[outermostSkipped + 1]!.getBoundingClientRect()
  return box.bottom <= 0
}

/** What the page has removed since has no box, and does not count. */
export function isOffScreen([piece]: Match): boolean {
  const { top, bottom } = boxOf(piece)
  return bottom < 0 || top >= innerHeight
}

/**
 * The number of the first match that is not above the screen. In a long text the engine takes a millisecond to measure
 * one, but there they stand one below the other: few of them have to be measured.
 */
export function firstOnScreen(matches: readonly Match[]): number {
  for (let start = 0, end = 0; start < matches.length; start = end) {
    const [{ node }] = matches[start]!
    while (matches[end]?.[0].node === node) end++
    if (isAboveScreen(matches[end - 1]!)) continue
    let [low, high] = [start, end - 1]
    while (low < high) {
      const middle = (low + high) >> 1
      if (isAboveScreen(matches[middle]!)) low = middle + 1
      else high = middle
    }
    return low
  }
  return 0
}

function open(holders: readonly Element[]): void {
  for (const [index, holder] of holders.entries()) {
    if (holder instanceof HTMLDetailsElement && holders[index - 1]?.localName !== 'summary')
      holder.open = true
    if (holder.getAttribute('hidden') !== 'until-found') continue
    holder.dispatchEvent(new Event('beforematch', { bubbles: true }))
    holder.removeAttribute('hidden')
  }
}

/** How far to scroll along one axis: to the middle, but no further than needed for a match that is half in sight. */
function wayTo(start: number, end: number, viewStart: number, length: number): number {
  const toStart = start - viewStart
  const toEnd = end - viewStart - length
  if (toStart >= 0 && toEnd <= 0) return 0
  const isOutOfSight = end <= viewStart || toStart >= length
  if (isOutOfSight) return (toStart + toEnd) / 2
  return toStart < 0 ? toStart : Math.min(toStart, toEnd)
}

function scrollTo(piece: Piece, scroller: Element): void {
  const { top, bottom, left, right } = boxOf(piece)
  const view = scroller === document.scrollingElement ? new DOMRect() : scroller.getBoundingClientRect()
  scroller.scrollBy({
    top: wayTo(top, bottom, view.top + scroller.clientTop, scroller.clientHeight),
    left: wayTo(left, right, view.left + scroller.clientLeft, scroller.clientWidth),
    behavior: 'instant',
  })
}

const overflows = ({ scrollHeight, clientHeight, scrollWidth, clientWidth }: Element) =>
  scrollHeight > clientHeight || scrollWidth > clientWidth

/** Opens what hides a match, and scrolls every box round it to the match itself: its element can be a whole file. */
export function reveal(piece: Piece): void {
  const holders = holdersOf(piece)
  open(holders)
  holders.find(isSkipped)?.scrollIntoView({ block: 'center', behavior: 'instant' })
  const scrollBoxes = () => {
    for (const holder of holders) if (overflows(holder)) scrollTo(piece, holder)
  }
  scrollBoxes()
  if (window === top) return
  // Only the engine can scroll the pages round a frame. In the frame it goes to the element, which can be larger.
  const holder = holders[0] as CanScrollIfNeeded | undefined
  holder?.scrollIntoViewIfNeeded()
  scrollBoxes()
}
