import { receive } from './line.ts'
import { focusedElement, isFrame, rememberCaret } from './place.ts'
import { type FocusClaim, SEARCH_ENDED } from './wire.ts'

/** The loss comes by another way than the word of it, and on a busy computer much later. */
const LOSS_LIMIT = 1000
const LOSS_POLL = 4

/** A guest that gets the keyboard gives the focus to its top frame. This lets an inner one have it back. */
export function keepFocusOfFrame(onFrameInUse: () => void): void {
  let noted: HTMLElement | undefined
  let restoreCaret = () => {}
  /** The frame in which the user last worked. */
  let frameInUse: HTMLElement | undefined

  // A frame that the user has worked in since may have no focused element on purpose.
  const forget = () => {
    noted = undefined
  }
  const note = (element: HTMLElement | undefined) => {
    if (element !== noted) restoreCaret = rememberCaret(element)
    noted = element
  }
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, forget, true)
  const onLoss = ({ isTrusted, target }: Event) => {
    // What comes later is not the user's: the engine gives the focus back for an instant, and a frame may take it.
    if (isTrusted && target === window && !noted) note(focusedElement())
  }
  addEventListener('blur', onLoss, true)
  // The keyboard is still elsewhere, and is to come back to what holds the match, or to nothing.
  addEventListener(SEARCH_ENDED, () => note(focusedElement()))

  receive('noteFocus', (): FocusClaim => {
    note(focusedElement())
    if (!noted) return 'none'
    if (isFrame(noted)) return 'inFrame'
    return document.hasFocus() ? 'has' : 'had'
  })

  receive('noteFrameInUse', () => {
    frameInUse = focusedElement()
    note(frameInUse)
    onFrameInUse()
  })
  receive('hasMovedFocus', () => {
    const focused = focusedElement()
    if (!focused) return false
    if (!isFrame(focused)) return true
    return frameInUse !== undefined && frameInUse !== focused
  })

  receive('takeKeyboard', () => {
    const focused = focusedElement()
    if (!focused) noted?.focus({ preventScroll: true })
    if (!focused || !isFrame(focused)) return
    focused.blur()
    focused.focus({ preventScroll: true })
  })

  receive('restoreFocus', async ({ isLosing }) => {
    // An editable body is the active element with or without the focus.
    const hasLost = () => (noted === document.body ? !document.hasFocus() : focusedElement() !== noted)
    const deadline = performance.now() + LOSS_LIMIT
    while (isLosing && !hasLost() && performance.now() < deadline)
      await new Promise(resolve => setTimeout(resolve, LOSS_POLL))
    window.focus()
    noted?.focus({ preventScroll: true })
  })
  receive('restoreCaret', () => {
    if (noted && noted === focusedElement()) restoreCaret()
    forget()
  })
}
