/** The rules of the column of pages, in numbers. */

/** CSS pixels for each point of a document. */
export const CSS_UNITS = 4 / 3

const FIRST_SCALE = 1.15
const MIN_WIDTH = 625
const LONG_DOCUMENT = 200
const LONG_DOCUMENT_SCALE = 1.1
/** A document of fewer pages keeps all its drawings. */
const SHORT_DOCUMENT = 25
const BUFFER = 4

/** The zoom for a page that is `width` points wide. */
export function pageScale(width: number, windowWidth: number, pageCount: number): number {
  let scale = FIRST_SCALE
  if (width * scale * 1.5 > windowWidth) scale = (windowWidth / (width * scale)) * 0.75
  if (width * scale * 1.33 < MIN_WIDTH) scale = (MIN_WIDTH / width) * 0.75
  return pageCount > LONG_DOCUMENT ? Math.min(scale, LONG_DOCUMENT_SCALE) : scale
}

/** Pages nearer than this to the current one are drawn, and those farther away lose their drawings. */
export const pageBufferFor = (pageCount: number): number =>
  pageCount < SHORT_DOCUMENT ? SHORT_DOCUMENT : BUFFER

interface Box {
  top: number
  bottom: number
}

const SIGHT_MARGIN = 80

/** It starts in the upper half of the window, ends in the lower half, or covers it. */
const isRead = ({ top, bottom }: Box, height: number) =>
  (top >= 0 && top < height / 2) ||
  (bottom > height / 2 && bottom <= height) ||
  (top <= 0 && bottom >= height)

/** The pages in or near the window, and the one that is being read. Measures only a few of them. */
export function pagesInSight(
  pageCount: number,
  boxOf: (index: number) => Box,
  windowHeight: number,
): { inSight: number[]; current?: number } {
  let first = 0
  for (let last = pageCount; first < last; ) {
    const middle = (first + last) >> 1
    if (boxOf(middle).bottom < -SIGHT_MARGIN) first = middle + 1
    else last = middle
  }
  const inSight: number[] = []
  for (let index = first; index < pageCount && boxOf(index).top <= windowHeight + SIGHT_MARGIN; index++) {
    inSight.push(index)
  }
  return { inSight, current: inSight.findLast(index => isRead(boxOf(index), windowHeight)) }
}
