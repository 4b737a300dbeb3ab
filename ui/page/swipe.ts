/** The movements of one gesture, in pixels: the wheel events between two pauses. */
export interface Movement {
  horizontal: number
  vertical: number
  rightward: number
  leftward: number
}

/** How far the page under the pointer is scrolled from its left edge, and can still be scrolled to the right. */
export interface ScrollRoom {
  left: number
  right: number
}

/** At a zoom of 100 %. */
const MINIMUM_DISTANCE = 150
/** How much one direction has to outweigh the opposite one, and the horizontal the vertical. */
const ONE_WAY = 5
const LEVEL = 3
/** A page scrolled no further than this is at its edge. */
const EDGE = 5

/** Whether a movement over the page's edge means another page of the history. */
export function readSwipe(
  { horizontal, vertical, rightward, leftward }: Movement,
  { left, right }: ScrollRoom,
  zoomFactor: number,
): 'back' | 'forward' | undefined {
  const distance = MINIMUM_DISTANCE * zoomFactor
  const isLevel = Math.abs(horizontal) > LEVEL * Math.abs(vertical)
  if (!isLevel) return undefined
  if (rightward > ONE_WAY * leftward && rightward - right > distance && right < EDGE) return 'forward'
  if (leftward > ONE_WAY * rightward && leftward + left > distance && left < EDGE) return 'back'
  return undefined
}
