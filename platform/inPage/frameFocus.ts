import { receive } from './line.ts'
import type { FocusClaim } from './wire.ts'

/** The loss comes by another way than the word of it, and on a busy computer much later. */
const LOSS_LIMIT = 1000
const LOSS_POLL = 4

export function focusedElement(): HTMLElement | undefined {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  if (!(element instanceof HTMLElement)) return undefined
  return element !== document.body || element.isContentEditable ? element : undefined
}

const isFrame = ({ localName }: Element) => /^i?frame$/.test(localName)

/** Whether an element of this document has the focus, and not one in a frame within it. */
export function hasFocusItself(): boolean {
  const element = focusedElement()
  return document.hasFocus() && element !== undefined && !isFrame(element)
}

/** The result gives the focus back to the element that has it now, or has just lost it, with the caret where it is. */
export function rememberFocus(element = focusedElement()): () => void {
  const restoreCaret = rememberCaret(element)
  return () => {
    if (document.hasFocus() && focusedElement() === element) return
    if (window !== window.top) window.focus()
    element?.focus({ preventScroll: true })
    // It may be gone, or behind a dialog of the page. Then nothing takes the keys that were meant for it.
    if (focusedElement() !== element) focusedElement()?.blur()
    else restoreCaret()
  }
}

/** Pages may select all of a field's text when it gets the focus: the user's next key would replace it. */
function rememberCaret(element: HTMLElement | undefined): () => void {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    const { selectionStart: start, selectionEnd: end, selectionDirection: direction } = element
    return () => {
      if (start !== null) element.setSelectionRange(start, end, direction ?? undefined)
    }
  }
  const root = element?.getRootNode()
  // The document's own selection stops at a shadow root.
  const selection = (root as { getSelection?(): Selection | null } | undefined)?.getSelection?.()
  if (!element?.isContentEditable || !selection?.rangeCount) return () => {}
  const caret = selection.getRangeAt(0).cloneRange()
  const isBackwards =
    selection.anchorNode === caret.endContainer && selection.anchorOffset === caret.endOffset
  return () => {
    const { startContainer, startOffset, endContainer, endOffset } = caret
    if (isBackwards) selection.setBaseAndExtent(endContainer, endOffset, startContainer, startOffset)
    else selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset)
  }
}

/** A guest that gets the keyboard gives the focus to its top frame. This lets an inner one have it back. */
export function keepFocusOfFrame(): void {
  let noted: HTMLElement | undefined
  let restoreCaret = () => {}
  /** The frame in use when the main process last asked, whatever the user has done since. */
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
  addEventListener('blur', ({ target }) => {
    // What comes later is not the user's: the engine gives the focus back for an instant, and a frame may take it.
    if (target === window && !noted) note(focusedElement())
  })

  receive('noteFocus', (): FocusClaim => {
    note(focusedElement())
    frameInUse = noted
    if (!noted) return 'none'
    if (isFrame(noted)) return 'inFrame'
    return document.hasFocus() ? 'has' : 'had'
  })

  receive('noteFrameInUse', () => {
    frameInUse = focusedElement()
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
