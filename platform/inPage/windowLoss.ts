import { isProgramsDoing } from './keyboardLoan.ts'
import { hasWindowFocus } from './place.ts'

/** Pages also pause, or store what was done, when their window is left: they hear of it once the program is done. */
const UNAWARE_LIMIT = 30_000

/** Lists close, too, when their window loses the focus: the page believes that it has it until it is told. */
let isUnaware = false
let isLossExpected = false
let timer: ReturnType<typeof setTimeout> | undefined

function tellLater(): void {
  clearTimeout(timer)
  timer = setTimeout(() => {
    if (isUnaware) dispatchEvent(new FocusEvent('blur'))
    isUnaware = isLossExpected = false
  }, UNAWARE_LIMIT)
}

/** The page does not notice that its window now loses the focus. */
export function loseWindowUnnoticed(): void {
  isLossExpected = true
  tellLater()
}

/** The window has kept the focus, or has it again. */
export function noticeWindowFocus(): void {
  if (hasWindowFocus()) isLossExpected = false
}

/** To be called last: what listens in this world hears of each change. */
export function hideWindowLosses(): void {
  const onChange = (event: FocusEvent) => {
    if (!event.isTrusted || event.target !== window) return
    const isLoss = event.type === 'blur'
    // The page gives the keyboard back to the user, who is elsewhere.
    const isReturn = isProgramsDoing(event) && !document.hasFocus()
    const isHidden = isLoss ? isLossExpected || isReturn : isUnaware
    if (isHidden) event.stopImmediatePropagation()
    isUnaware = isLoss && isHidden
    if (isUnaware) tellLater()
    else isLossExpected = false
  }
  addEventListener('blur', onChange, true)
  addEventListener('focus', onChange, true)
}
