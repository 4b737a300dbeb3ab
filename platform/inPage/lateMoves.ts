import { isProgramsDoing } from './keyboardLoan.ts'
import { afterPress, isScriptsMove, usersElement } from './usersElement.ts'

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

/**
 * The user's field, if this event tells that a script takes the focus from it: a client's, or the page's late. As long as
 * the program has the focus, the page is not late.
 */
export function fieldLeftLate(event: Event, isWithProgram: boolean): HTMLElement | undefined {
  const isLate = event.timeStamp - expectedSince < LATE_LIMIT
  const [target] = event.composedPath()
  // A script that leaves a field of its own does so for good.
  if (isScriptsMove())
    return !isProgramsDoing(event) && isField(target) && target === usersElement() ? target : undefined
  if (!isLate || isPressing || isWithProgram) return undefined
  return isField(target) && !isFull(target) ? target : undefined
}

export function watchPresses(): void {
  const onPress = () => {
    isPressing = true
    afterPress(() => {
      isPressing = false
    })
  }
  for (const type of ['pointerdown', 'pointerup', 'keydown', 'keypress', 'keyup'])
    addEventListener(type, onPress, true)
}
