import { isCharacter } from '../shared/heldKeys.ts'
import { isProgramsDoing } from './keyboardLoan.ts'
import { receive, send } from './line.ts'
import { focusedElement, isFrame } from './place.ts'
import { takesText } from './textField.ts'

/** Tells what the user has focused from what a client's script has: the engine raises the same events for both. */

let element: HTMLElement | undefined
/** What the user's last key or press does to the focus is still to be noted. */
let openPress: Event | undefined
/** The last event that the page has heard of the user's keys. */
let lastHeard: Event | undefined
let isRunning = false

const isLetter = (event: Event | undefined) => event instanceof KeyboardEvent && isCharacter(event.key)

/** What has got the focus by the user's last key or press. */
export const usersElement = (): HTMLElement | undefined => element

/** Whether it is a client's script that moves the focus now. */
export function isScriptsMove(): boolean {
  // A letter leads on only where the page has it do so, as it hears of it: the script can run just after that.
  if (isRunning && isLetter(openPress) && lastHeard?.eventPhase === Event.NONE) openPress = undefined
  return isRunning && !openPress
}

/** Once the press has moved the focus, and before timers of the page's that are due, which may move it too. */
export const afterPress = (callBack: () => void): void =>
  void scheduler.postTask(callBack, { priority: 'user-blocking' })

function endPress(): void {
  if (!openPress) return
  const focused = focusedElement()
  if (openPress instanceof PointerEvent && focused && takesText(focused)) send({ type: 'caretSet' })
  const hasTyped = isLetter(openPress)
  openPress = undefined
  // A letter leads to no other frame: a script has taken the focus there at the same moment.
  if (!hasTyped || (focused && !isFrame(focused))) element = focused
}

export function watchUsersElement(): void {
  const onPress = (event: Event) => {
    if (!event.isTrusted || isProgramsDoing(event)) return
    openPress = event
    element = focusedElement()
    // It moves the focus only once all have heard of it.
    afterPress(endPress)
  }
  for (const type of ['keydown', 'pointerdown', 'pointerup']) addEventListener(type, onPress, true)
  for (const type of ['keydown', 'keypress', 'input']) {
    addEventListener(
      type,
      event => {
        if (event.isTrusted) lastHeard = event
      },
      true,
    )
  }
  receive('scriptRuns', ({ isOver }) => {
    endPress()
    isRunning = !isOver
  })
}
