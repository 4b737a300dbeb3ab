import { hideLosses } from './hiddenLosses.ts'
import { areKeysHeld, holdKeys, isProgramsDoing, releaseKeys } from './keyboardLoan.ts'
import { expectLateMoves, fieldLeftLate, isTextField, watchPresses } from './lateMoves.ts'
import { receive } from './line.ts'
import { focusedElement, hasFocusItself, isFrame, rememberFocus } from './place.ts'

/** The focus goes from one process to another by way of a third. */
const LOSS_LIMIT = 200
const LOSS_POLL = 4

/**
 * A page has only one focus, and the user and a program may both work in it. Each of them finds it where they had it,
 * and the page does not notice that it changes hands.
 */
export function shareFocus(): void {
  let goToUsersPlace = rememberFocus()
  let goToProgramsPlace = window === window.top ? rememberFocus() : undefined
  /** The program's input may have moved the focus, and the user has not been back since. */
  let isWithProgram = false
  /** The user has pressed a key here, or put the caret into a field. Else the program keeps the focus. */
  let isUsed = false

  watchPresses()
  // Ahead of what hides the loss.
  addEventListener('blur', onLoss, true)
  const loseUnnoticed = hideLosses()

  function hideLoss(): void {
    const element = focusedElement()
    if (element && hasFocusItself()) loseUnnoticed(element)
  }

  function giveToUser(): void {
    if (!isWithProgram) return
    hideLoss()
    // A dialog of the page may keep it from them until the program has closed that.
    isWithProgram = !goToUsersPlace()
    expectLateMoves()
  }

  receive('loanBegins', ({ key }): boolean => {
    holdKeys(key)
    if (!isWithProgram) goToUsersPlace = rememberFocus()
    isWithProgram = true
    const focused = focusedElement()
    return isUsed && document.hasFocus() && !(focused && isFrame(focused))
  })
  receive('giveToProgram', () => {
    hideLoss()
    goToProgramsPlace?.()
  })
  receive('inputEnds', () => {
    goToProgramsPlace = window === window.top || document.hasFocus() ? rememberFocus() : undefined
  })
  receive('giveToUser', giveToUser)
  receive('userReturns', (): boolean => {
    if (!isWithProgram || areKeysHeld()) return false
    giveToUser()
    return true
  })
  receive('loseToUser', async () => {
    hideLoss()
    for (let waited = 0; hasFocusItself() && waited < LOSS_LIMIT; waited += LOSS_POLL)
      await new Promise(resolve => setTimeout(resolve, LOSS_POLL))
    isWithProgram = false
  })
  receive('loanEnds', ({ isUsers }) => releaseKeys({ isInPlace: isUsers }))

  /** What the page focuses late is the program's next place, and the user stays in theirs. */
  function onLoss(event: FocusEvent): void {
    const field = fieldLeftLate(event)
    if (!event.isTrusted || !event.relatedTarget || !field) return
    goToUsersPlace = rememberFocus(field)
    isWithProgram = true
    loseUnnoticed(field)
    holdKeys()
    queueMicrotask(() => {
      goToProgramsPlace = rememberFocus()
      giveToUser()
      releaseKeys({ isInPlace: true })
    })
  }

  function onPress(event: Event): void {
    if (!event.isTrusted || isProgramsDoing(event)) return
    isWithProgram = false
    isUsed ||= event instanceof KeyboardEvent || isTextField(focusedElement())
  }
  // Of the key that leads back to the page, it gets the way up.
  for (const type of ['keydown', 'pointerup']) addEventListener(type, onPress, true)
}
