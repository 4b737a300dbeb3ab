import { isProgramsDoing } from './keyboardLoan.ts'

/** A menu that fades gives the focus back only then. */
const LATE_LIMIT = 1000

let expectedSince = Number.NEGATIVE_INFINITY
let isPressing = false

export const isTextField = (target: EventTarget | undefined): target is HTMLElement =>
  target instanceof HTMLElement && target.matches('input, textarea, [contenteditable]')

/** The user has the focus back from the program, whose input the page may still be acting on. */
export function expectLateMoves(): void {
  expectedSince = performance.now()
}

/** The user's field, if this event tells that the page takes the focus from it late, and at no press of theirs. */
export function fieldLeftLate(event: Event): HTMLElement | undefined {
  const isLate = event.timeStamp - expectedSince < LATE_LIMIT
  const [target] = event.composedPath()
  return isLate && !isPressing && !isProgramsDoing(event) && isTextField(target) ? target : undefined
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
