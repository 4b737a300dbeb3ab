export function focusedElement(): HTMLElement | undefined {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  if (!(element instanceof HTMLElement)) return undefined
  return element !== document.body || element.isContentEditable ? element : undefined
}

export const isFrame = ({ localName }: Element) => /^i?frame$/.test(localName)

/** Whether this frame has the focus, and not one within it. */
export function hasWindowFocus(): boolean {
  const element = focusedElement()
  return document.hasFocus() && !(element && isFrame(element))
}

/** Whether an element of this document has the focus, and not one in a frame within it. */
export const hasFocusItself = (): boolean => hasWindowFocus() && focusedElement() !== undefined

/**
 * The result gives the focus back to the element that has it now, or has just lost it, with the caret where it is. It
 * tells whether that has got it.
 */
export function rememberFocus(element = focusedElement()): () => boolean {
  const restoreCaret = rememberCaret(element)
  return () => {
    if (document.hasFocus() && focusedElement() === element) return true
    if (window !== window.top) window.focus()
    element?.focus({ preventScroll: true })
    // It may be gone, or behind a dialog of the page. Then nothing takes the keys that were meant for it.
    if (focusedElement() !== element) focusedElement()?.blur()
    else restoreCaret()
    return focusedElement() === element
  }
}

/** Pages may select all of a field's text when it gets the focus: the user's next key would replace it. */
export function rememberCaret(element: HTMLElement | undefined): () => void {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    const { value, selectionStart: start, selectionEnd: end, selectionDirection: direction } = element
    return () => {
      // What has been written in place of the selected text is not selected.
      const newEnd = element.value === value ? end : start
      if (start !== null) element.setSelectionRange(start, newEnd, direction ?? undefined)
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

export function isCaretAtStart(element: HTMLElement): boolean {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)
    return element.selectionStart === 0 && element.selectionEnd === 0
  const selection = getSelection()
  if (!selection?.isCollapsed || !element.contains(selection.anchorNode)) return false
  const before = document.createRange()
  before.setStart(element, 0)
  before.setEnd(selection.anchorNode!, selection.anchorOffset)
  return before.toString() === ''
}
