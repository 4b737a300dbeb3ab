import { isUsersDoing } from './keyboardLoan.ts'
import { isFrame } from './place.ts'

/**
 * Brings the mouse to this page until the button is released. The engine does so for an element that captures the
 * pointer, and goes on when the element is gone; the events then go to where they would go anyway.
 */
function takeMouse(pointer: number): void {
  const element = document.createElement('i')
  // An observer of the whole document sees it come and go.
  document.documentElement.append(element)
  element.setPointerCapture(pointer)
  element.remove()
}

function freeMouse(pointer: number): void {
  document.documentElement.setPointerCapture(pointer)
  document.documentElement.releasePointerCapture(pointer)
}

/**
 * A drag goes on past the edge of its page, and ends there for the page too. The engine sees to that for whole windows
 * and for frames, but not for a guest.
 */
export function followDrags(): void {
  /** By us or by the page itself. */
  let isTaken = false

  for (const type of ['pointerdown', 'gotpointercapture', 'lostpointercapture']) {
    const onChange = () => {
      isTaken = type === 'gotpointercapture'
    }
    addEventListener(type, onChange, true)
  }

  // Not at the press already, as a click has no use for it.
  addEventListener(
    'pointermove',
    event => {
      if (!event.buttons || event.pointerType !== 'mouse' || !isUsersDoing(event)) return
      // A frame of another site hears itself what is dragged over it, as everywhere.
      const isOverFrame = isFrame(event.composedPath()[0] as Element)
      if (isTaken !== isOverFrame) return
      isTaken = !isOverFrame
      if (isTaken) takeMouse(event.pointerId)
      else freeMouse(event.pointerId)
    },
    true,
  )
}
