import { focusMode } from '../windows/focusMode.ts'

const MIN_DISTANCE = 65
const MAX_SIDEWAYS = 10
/** One swipe goes on raising events for a while. */
const PAUSE = 900
const SLIDES_OUT_FOR = 150
/** What one notch of a mouse wheel measures; a touchpad moves in any steps. */
const NOTCH = 120

let lastSwipe = Number.NEGATIVE_INFINITY

/** Whether a wheel event comes from a mouse wheel and not from fingers on a touchpad. */
export function isMouseWheel(event: WheelEvent): boolean {
  const { wheelDeltaY } = event as WheelEvent & { wheelDeltaY: number }
  return wheelDeltaY !== 0 && wheelDeltaY % NOTCH === 0
}

/** Closes a tab when the user swipes it up with two fingers. */
export function closeBySwipe(element: HTMLElement, canClose: () => boolean, close: () => void): void {
  element.addEventListener(
    'wheel',
    event => {
      const { altKey, ctrlKey, metaKey, shiftKey, deltaX, deltaY, timeStamp } = event
      if (altKey || ctrlKey || metaKey || shiftKey || isMouseWheel(event) || !canClose()) return
      if (deltaY <= MIN_DISTANCE || deltaX >= MAX_SIDEWAYS || timeStamp - lastSwipe <= PAUSE) return

      lastSwipe = timeStamp
      if (focusMode.refuses()) return
      element.style.translate = '0 -100%'
      setTimeout(close, SLIDES_OUT_FOR)
    },
    { passive: true },
  )
}
