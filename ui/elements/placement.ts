import { clamp } from '../../ext/clamp.ts'

export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** The space kept free between a floating box and the window's edge. */
const edge = 8
const gapUnderButton = 4

/** Beside a point or a menu item: on the reading side when there is room, else on the other, always in the window. */
export function placeBeside(box: Size, anchor: DOMRectReadOnly, window: Size, rightToLeft: boolean): Point {
  const x = rightToLeft
    ? (before(box.width, anchor.left) ?? after(box.width, anchor.right, window.width))
    : (after(box.width, anchor.right, window.width) ?? before(box.width, anchor.left))
  const y = after(box.height, anchor.top, window.height) ?? before(box.height, anchor.bottom)
  return {
    x: x ?? within(anchor.left, box.width, window.width),
    y: y ?? within(anchor.top, box.height, window.height),
  }
}

export interface Place extends Point {
  /** What is higher than this is scrolled. */
  maxHeight: number
}

/** Under a button, or above it when there is more room, with one side in line. It never covers the button. */
export function placeUnder(box: Size, anchor: DOMRectReadOnly, window: Size, rightToLeft: boolean): Place {
  const start = rightToLeft ? anchor.right - box.width : anchor.left
  const fitsAtStart = start >= edge && start + box.width <= window.width - edge
  const x = fitsAtStart ? start : rightToLeft ? anchor.left : anchor.right - box.width
  const below = anchor.bottom + gapUnderButton
  const above = anchor.top - gapUnderButton
  const room = { below: window.height - edge - below, above: above - edge }
  const isBelow = box.height <= room.below || room.below >= room.above
  const maxHeight = isBelow ? room.below : room.above
  const y = isBelow ? below : above - Math.min(box.height, maxHeight)
  return { x: within(x, box.width, window.width), y, maxHeight }
}

const gapAbovePopover = 6
const popoverEdge = 16

/** Always under its button, with one side in line; what the window has no room for is scrolled. */
export function placePopover(
  width: number,
  anchor: DOMRectReadOnly,
  window: Size,
  side: 'left' | 'right',
): Place {
  const y = Math.round(anchor.bottom + gapAbovePopover)
  const inLine = Math.round(side === 'left' ? anchor.left : anchor.right - width)
  const x = clamp(inLine, popoverEdge, window.width - width - popoverEdge)
  return { x, y, maxHeight: window.height - y - popoverEdge }
}

const after = (length: number, start: number, available: number): number | undefined =>
  start + length <= available - edge ? start : undefined

const before = (length: number, end: number): number | undefined =>
  end - length >= edge ? end - length : undefined

const within = (start: number, length: number, available: number): number =>
  clamp(start, edge, available - edge - length)
