import { hideLosses, type Loss } from './hiddenLosses.ts'
import {
  areKeysHeld,
  expectStray,
  hasOwnKeyCome,
  holdKeys,
  isProgramsDoing,
  isUsersPress,
  releaseKeys,
} from './keyboardLoan.ts'
import { expectLateMoves, fieldLeftLate, isField, watchPresses } from './lateMoves.ts'
import { receive, send } from './line.ts'
import {
  focusedElement,
  hasFocusItself,
  hasWindowFocus,
  isCaretAtStart,
  isFrame,
  rememberCaret,
  rememberFocus,
} from './place.ts'
import { afterPress, isScriptsMove, usersElement, watchUsersElement } from './usersElement.ts'
import { loseWindowUnnoticed, noticeWindowFocus } from './windowLoss.ts'
import { REFOCUS, type UsersPresence } from './wire.ts'

/** The focus goes from one process to another by way of a third. */
const LOSS_LIMIT = 200
const LOSS_POLL = 4

/** Until then the user's keys can still come here. */
async function untilLost(hasFocus: () => boolean): Promise<void> {
  for (let waited = 0; hasFocus() && waited < LOSS_LIMIT; waited += LOSS_POLL)
    await new Promise(resolve => setTimeout(resolve, LOSS_POLL))
}

/** Nothing where the focus is in another frame, which goes to it itself. */
function rememberHere(): (() => boolean) | undefined {
  const focused = focusedElement()
  const isHere = focused ? document.hasFocus() && !isFrame(focused) : window === window.top
  return isHere ? rememberFocus() : undefined
}

/**
 * A page has only one focus, and the user and a program may both work in it. Each of them finds it where they had it,
 * and the page does not notice that it changes hands. That happens in four ways:
 * - For its input the program borrows the keyboard. The main process leads all frames of the page through such a loan by
 *   the messages from `loanBegins` to `loanEnds`, in the order below.
 * - A client's script focuses something. The frame tells, and gets a loan without input, which gives the focus back.
 * - The page moves the focus a while after the program's input, because of it. The frame gives it back by itself.
 * - The user has been in the interface meanwhile, and returns to the page.
 * The result is to be called when the user works in an inner frame.
 */
export function shareFocus(): () => void {
  let goToUsersPlace = rememberFocus()
  /** Nothing where that is in another frame. */
  let goToProgramsPlace = window === window.top ? rememberFocus() : undefined
  /** Where the program's last input has left its caret, and whether the focus has gone to the user since. */
  let programsCaret: { element: HTMLElement | undefined; restore(): void; isLost: boolean } | undefined
  let programsLoss: Loss = 'complete'
  /** The program's input may have moved the focus, and the user has not been back since. */
  let isWithProgram = false
  /** The user has pressed a key here or in an inner frame, or gone to a field. Else the program keeps the focus. */
  let hasUserWorked = false
  /** The last press of the mouse during the loan was the user's. */
  let isPressUsers = false
  /** Where that press takes the focus is still to be noted. */
  let isPressOpen = false
  /** The focus had to go back to the user's place as the page got the keyboard. */
  let isBackInPlace = false

  watchPresses()
  watchUsersElement()
  // Ahead of what hides the loss.
  addEventListener('blur', onLoss, true)
  addEventListener('focus', onFocus, true)
  addEventListener(REFOCUS, onRefocus)
  const leftLate = (event: Event) => fieldLeftLate(event, isWithProgram)
  const { loseUnnoticed, noticeFocus, tellLoss } = hideLosses(leftLate)
  addEventListener('pointerdown', onPressInLoan, true)
  // Of the key that leads back to the page, it gets the way up.
  for (const type of ['keydown', 'pointerup']) addEventListener(type, onUsersPress, true)

  receive('loanBegins', ({ usesMouse, isLeft, isAfterScript, isStepwise, ...typing }): UsersPresence => {
    programsLoss = isStepwise ? 'halfWritten' : 'complete'
    holdKeys(typing, usesMouse)
    isPressUsers = false
    const hasLeft = hasUserWorked && !isWithProgram
    const isMoved = isAfterScript && focusedElement() !== usersElement()
    if (!isMoved && !isWithProgram) goToUsersPlace = rememberFocus()
    isWithProgram = true
    if (isLeft) return 'none'
    if (hasUserWorked && !isMoved && hasWindowFocus()) {
      // Before any other frame takes it.
      hideLoss('halfWritten')
      return 'here'
    }
    return hasLeft ? 'left' : 'none'
  })
  receive('giveToProgram', ({ isMoved }) => {
    notePressedPlace()
    if (isMoved) noteScriptsPlace()
    hideLoss('halfWritten')
    goToProgramsPlace?.()
  })
  receive('inputEnds', async ({ isLosing }): Promise<boolean> => {
    notePressedPlace()
    noteProgramsPlace()
    if (isLosing) await untilLost(() => document.hasFocus())
    return hasOwnKeyCome()
  })
  receive('giveToUser', () => {
    // The page may have focused something else since.
    if (focusedElement() !== programsCaret?.element) noteProgramsPlace()
    giveToUser()
    expectLateMoves()
  })
  receive('loseToUser', async () => {
    leaveProgramsPlace()
    await untilLost(hasFocusItself)
    isWithProgram = false
  })
  receive('loanEnds', ({ isUsers }) => {
    releaseKeys({ isInPlace: isUsers, isReturning: isUsers })
  })

  receive('lendKeyboard', typing => {
    expectStray(typing)
    hideLoss('halfWritten')
  })
  receive('loseToScript', async () => {
    hideLoss('halfWritten')
    await untilLost(hasFocusItself)
  })
  receive('userReturns', (): boolean => {
    takeBack()
    const isInPlace = isBackInPlace
    isBackInPlace = false
    return isInPlace
  })

  function hideLoss(loss: Loss): void {
    if (!hasWindowFocus()) return
    loseWindowUnnoticed()
    const element = focusedElement()
    if (element) loseUnnoticed(element, loss)
  }

  function noteProgramsPlace(): void {
    if (isPressUsers) return
    goToProgramsPlace = rememberHere()
    const element = focusedElement()
    programsCaret = { element, restore: rememberCaret(element), isLost: false }
  }

  function leaveProgramsPlace(): void {
    if (programsCaret) programsCaret.isLost = true
    hideLoss(programsLoss)
  }

  function giveToUser(): void {
    if (!isWithProgram) return
    leaveProgramsPlace()
    // A dialog of the page may keep it from them until the program has closed that.
    isWithProgram = !goToUsersPlace()
    noticeFocus()
    noticeWindowFocus()
  }

  function takeBack(): void {
    if (!isWithProgram || areKeysHeld()) return
    giveToUser()
    isBackInPlace = true
  }

  /** Playwright goes to its field anew for each key, and puts the caret to the start of one that lacks the focus. */
  function noteScriptsPlace(): void {
    const focused = focusedElement()
    const { element, restore, isLost } = programsCaret ?? {}
    // It has done with the field before.
    if (element && element !== focused) tellLoss(element)
    else if (isLost && focused && isCaretAtStart(focused)) restore?.()
    goToProgramsPlace = rememberHere()
  }

  function notePressedPlace(): void {
    if (!isPressOpen) return
    isPressOpen = false
    if (isPressUsers) {
      goToUsersPlace = rememberFocus()
      hasUserWorked ||= isField(focusedElement())
    } else goToProgramsPlace = rememberFocus()
  }

  function onPressInLoan(event: PointerEvent): void {
    if (!event.isTrusted || !areKeysHeld()) return
    notePressedPlace()
    isPressUsers = isUsersPress(event)
    isPressOpen = true
    // The press moves the focus only once all have heard of it.
    afterPress(notePressedPlace)
  }

  function onUsersPress(event: Event): void {
    if (!event.isTrusted || isProgramsDoing(event)) return
    isWithProgram = false
    hasUserWorked ||= event instanceof KeyboardEvent || isField(focusedElement())
  }

  function onFocus(event: FocusEvent): void {
    if (!event.isTrusted) return
    if (event.target !== window) onScriptsFocus()
    // At once: the user's next key may be on its way already.
    else if (hasUserWorked) takeBack()
  }

  /** The program is about to write where the user does. */
  function onRefocus(): void {
    if (!isWithProgram && focusedElement() === usersElement()) onScriptsFocus()
  }

  /** The user may be in another frame, or elsewhere: only the main process knows. */
  function onScriptsFocus(): void {
    if (!isScriptsMove() || areKeysHeld()) return
    holdKeys()
    send({ type: 'scriptFocuses' })
  }

  /** What the page focuses late is the program's next place, and the user stays in theirs. */
  function onLoss(event: FocusEvent): void {
    const [left] = event.composedPath()
    // The engine moves the caret only after this.
    if (left === usersElement() && !isWithProgram && !areKeysHeld())
      goToUsersPlace = rememberFocus(usersElement())
    const field = leftLate(event)
    if (!event.isTrusted || !field) return
    if (isScriptsMove()) loseUnnoticed(field, 'halfWritten')
    if (isScriptsMove() || !event.relatedTarget) return
    goToUsersPlace = rememberFocus(field)
    isWithProgram = true
    loseUnnoticed(field, 'halfWritten')
    // A loan that is not over yet releases them itself.
    const isInLoan = areKeysHeld()
    if (!isInLoan) holdKeys()
    queueMicrotask(() => {
      noteScriptsPlace()
      giveToUser()
      if (!isInLoan) releaseKeys({ isInPlace: true })
    })
  }

  return () => {
    isWithProgram = false
    hasUserWorked = true
  }
}
