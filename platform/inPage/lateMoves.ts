import { isProgramsDoing } from './keyboardLoan.ts'
import { isScriptsMove, usersElement } from './usersElement.ts'

/** A menu that fades gives the focus back only then. */
const LATE_LIMIT = 1000

let expectedSince = Number.NEGATIVE_INFINITY
let isPressing = false

export const isField = (target: EventTarget | undefined): target is HTMLElement =>
  target instanceof HTMLElement && target.matches('input, select, textarea, [contenteditable]')

/** The page may still be acting on the program's input. */
export function expectLateMoves(): void {
  expectedSince = performance.now()
}

/** Such as one for a digit of a code, after which pages go on to the next. */
const isFull = (field: HTMLElement) =>
  field instanceof HTMLInputElement && field.value.length === field.maxLength

/** The user's field, if this event tells that a script takes the focus from it: a client's, or the page's late. */
export function fieldLeftLate(event: Event): HTMLElement | undefined {
  const isLate = event.timeStamp - expectedSince < LATE_LIMIT
  const [target] = event.composedPath()
  // A script that leaves a field of its own does so for good.
  if (isScriptsMove() && !isProgramsDoing(event))
    return isField(target) && target === usersElement() ? target : undefined
  if (!isLate || isPressing || isProgramsDoing(event)) return undefined
  return isField(target) && !isFull(target) ? target : undefined
}

export function watchPresses(): void {
  const onPress = () => {
    isPressing = true
    setTimeout(() => {
      isPressing = false
    })
  }
  for (const type of ['pointerdown', 'pointerup', 'keydown', 'keypress', 'keyup'])
    addEventListener(type, onPress, true)
}
