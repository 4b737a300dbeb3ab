import { isCharacter } from '../shared/heldKeys.ts'
import { isProgramsDoing } from './keyboardLoan.ts'
import { receive } from './line.ts'
import { focusedElement, isFrame } from './place.ts'

/** Tells what the user has focused from what a client's script has: the engine raises the same events for both. */

let element: HTMLElement | undefined
/** What the user's last key or press does to the focus is still to be noted. */
let openPress: Event | undefined
let isRunning = false

/** What has got the focus by the user's last key or press. */
export const usersElement = (): HTMLElement | undefined => element

/** Whether it is a client's script that moves the focus now. */
export const isScriptsMove = (): boolean => isRunning && !openPress

function endPress(): void {
  if (!openPress) return
  const focused = focusedElement()
  const isLetter = openPress instanceof KeyboardEvent && isCharacter(openPress.key)
  openPress = undefined
  // A letter leads to no other frame: a script has taken the focus there at the same moment.
  if (!isLetter || (focused && !isFrame(focused))) element = focused
}

export function watchUsersElement(): void {
  const onPress = (event: Event) => {
    if (!event.isTrusted || isProgramsDoing(event)) return
    openPress = event
    element = focusedElement()
    // It moves the focus only once all have heard of it.
    setTimeout(endPress)
  }
  for (const type of ['keydown', 'pointerdown', 'pointerup']) addEventListener(type, onPress, true)
  receive('scriptRuns', ({ isOver }) => {
    endPress()
    isRunning = !isOver
  })
}
