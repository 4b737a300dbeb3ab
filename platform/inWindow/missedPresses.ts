import { modifiersOf } from '../shared/heldKeys.ts'
import { type ControlledFrame, isGuest } from './controlledFrame.ts'
import type { MissedPress } from './guestWire.ts'
import { holdsPointer } from './pointerLock.ts'

const BUTTONS = ['left', 'middle', 'right'] as const

/**
 * While a guest has just been shown, or another one in sight is sent to a new page, the engine can hand a press to the
 * window and not to the guest under the mouse. This tells of it, and of its end if that comes to the window too.
 */
export function watchMissedPresses(tell: (guest: ControlledFrame, press: MissedPress) => void): void {
  let pressed: ControlledFrame | undefined

  function onMouse(event: MouseEvent): void {
    const { type, target, clientX, clientY, detail } = event
    const button = BUTTONS[event.button]
    if (!event.isTrusted || !button) return
    const isDown = type === 'mousedown'
    if (isDown) pressed = isGuest(target) && !holdsPointer(target) ? target : undefined
    if (!pressed) return
    const { x, y } = pressed.getBoundingClientRect()
    tell(pressed, {
      type: isDown ? 'mousePressed' : 'mouseReleased',
      x: clientX - x,
      y: clientY - y,
      button,
      clickCount: detail,
      modifiers: modifiersOf(event),
    })
    if (!isDown) pressed = undefined
  }
  for (const type of ['mousedown', 'mouseup'] as const) addEventListener(type, onMouse, true)
}
