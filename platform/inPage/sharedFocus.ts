import { hideLosses, type Loss } from './hiddenLosses.ts'
import {
  areKeysHeld,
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
  isCaretAtStart,
  isFrame,
  rememberCaret,
  rememberFocus,
} from './place.ts'
import { isScriptsMove, usersElement, watchUsersElement } from './usersElement.ts'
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
 * and the page does not notice that it changes hands. The result is to be called when the user works in an inner frame.
 */
export function shareFocus(): () => void {
  let goToUsersPlace = rememberFocus()
  let goToProgramsPlace = window === window.top ? rememberFocus() : undefined
  /** Where the program's last input has left its caret, and whether the focus has gone to the user since. */
  let programsCaret: { element: HTMLElement | undefined; restore(): void; isLost: boolean } | undefined
  let programsLoss: Loss = 'complete'
  /** The program's input may have moved the focus, and the user has not been back since. */
  let isWithProgram = false
  /** The user has pressed a key here or in an inner frame, or gone to a field. Else the program keeps the focus. */
  let isUsed = false
  /** The last press during the program's input was the user's. */
  let hasUserMoved = false
  /** Where that press takes the focus is still to be noted. */
  let isPlaceDue = false
  /** The focus had to go back to the user's place as the page got the keyboard. */
  let isBackInPlace = false

  watchPresses()
  watchUsersElement()
  // Ahead of what hides the loss.
  addEventListener('blur', onLoss, true)
  addEventListener('focus', event => event.isTrusted && event.target !== window && onScriptsFocus(), true)
  // The program is about to write where the user does.
  addEventListener(REFOCUS, () => {
    if (!isWithProgram && focusedElement() === usersElement()) onScriptsFocus()
  })
  const { loseUnnoticed, noticeFocus } = hideLosses()

  function hideLoss(loss: Loss): void {
    const element = focusedElement()
    if (element && hasFocusItself()) loseUnnoticed(element, loss)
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
  }

  function takeBack(): void {
    if (!isWithProgram || areKeysHeld()) return
    giveToUser()
    isBackInPlace = true
  }

  function notePlace(): void {
    if (!isPlaceDue) return
    isPlaceDue = false
    if (hasUserMoved) {
      goToUsersPlace = rememberFocus()
      isUsed ||= isField(focusedElement())
    } else goToProgramsPlace = rememberFocus()
  }

  /** Playwright goes to its field anew for each key, and puts the caret to the start of one that lacks the focus. */
  function noteScriptsPlace(): void {
    const focused = focusedElement()
    if (programsCaret?.isLost && focused && focused === programsCaret.element && isCaretAtStart(focused))
      programsCaret.restore()
    goToProgramsPlace = rememberHere()
  }

  receive('loanBegins', ({ key, usesMouse, isLeft, isAfterScript, isStepwise }): UsersPresence => {
    programsLoss = isStepwise ? 'halfWritten' : 'complete'
    holdKeys(key, usesMouse)
    hasUserMoved = false
    const hasLeft = isUsed && !isWithProgram
    const focused = focusedElement()
    const isMoved = isAfterScript && focused !== usersElement()
    if (!isMoved && !isWithProgram) goToUsersPlace = rememberFocus()
    isWithProgram = true
    if (isLeft) return 'none'
    if (isUsed && !isMoved && document.hasFocus() && !(focused && isFrame(focused))) {
      // Before any other frame takes it.
      hideLoss('halfWritten')
      return 'here'
    }
    return hasLeft ? 'left' : 'none'
  })
  receive('giveToProgram', ({ isMoved }) => {
    notePlace()
    if (isMoved) noteScriptsPlace()
    hideLoss('halfWritten')
    goToProgramsPlace?.()
  })
  receive('inputEnds', async ({ isLosing }): Promise<boolean> => {
    notePlace()
    if (!hasUserMoved) {
      goToProgramsPlace = rememberHere()
      const element = focusedElement()
      programsCaret = { element, restore: rememberCaret(element), isLost: false }
    }
    if (isLosing) await untilLost(() => document.hasFocus())
    return hasOwnKeyCome()
  })
  receive('giveToUser', giveToUser)
  // At once: the user's next key may be on its way already.
  addEventListener('focus', event => event.target === window && event.isTrusted && isUsed && takeBack(), true)
  receive('userReturns', (): boolean => {
    takeBack()
    const isInPlace = isBackInPlace
    isBackInPlace = false
    return isInPlace
  })
  receive('loseToUser', async () => {
    leaveProgramsPlace()
    await untilLost(hasFocusItself)
    isWithProgram = false
  })
  receive('loseToScript', async () => {
    hideLoss('halfWritten')
    await untilLost(hasFocusItself)
  })
  receive('loanEnds', ({ isUsers }) => {
    if (isUsers) expectLateMoves()
    releaseKeys({ isInPlace: isUsers, isReturning: isUsers })
  })

  /** What the page focuses late is the program's next place, and the user stays in theirs. */
  function onLoss(event: FocusEvent): void {
    const [left] = event.composedPath()
    // The engine moves the caret only after this.
    if (left === usersElement() && !isWithProgram && !areKeysHeld())
      goToUsersPlace = rememberFocus(usersElement())
    const field = fieldLeftLate(event)
    if (!event.isTrusted || !field) return
    if (isScriptsMove()) loseUnnoticed(field, 'halfWritten')
    if (isScriptsMove() || !event.relatedTarget) return
    goToUsersPlace = rememberFocus(field)
    isWithProgram = true
    loseUnnoticed(field, 'halfWritten')
    holdKeys()
    queueMicrotask(() => {
      noteScriptsPlace()
      giveToUser()
      releaseKeys({ isInPlace: true })
    })
  }

  /** The user may be in another frame, or elsewhere: only the main process knows. */
  function onScriptsFocus(): void {
    if (!isScriptsMove() || areKeysHeld()) return
    holdKeys()
    send({ type: 'scriptFocuses' })
  }

  function onPress(event: Event): void {
    if (!event.isTrusted || isProgramsDoing(event)) return
    isWithProgram = false
    isUsed ||= event instanceof KeyboardEvent || isField(focusedElement())
  }
  addEventListener(
    'pointerdown',
    event => {
      if (!event.isTrusted || !areKeysHeld()) return
      notePlace()
      hasUserMoved = isUsersPress(event)
      isPlaceDue = true
      // The press moves the focus only once all have heard of it.
      setTimeout(notePlace)
    },
    true,
  )
  // Of the key that leads back to the page, it gets the way up.
  for (const type of ['keydown', 'pointerup']) addEventListener(type, onPress, true)

  return () => {
    isWithProgram = false
    isUsed = true
  }
}
