/** These take the lines of a typed text for one paragraph, but not those of a text from elsewhere. */
const OF_PARAGRAPHS = '[data-lexical-editor], [data-slate-editor]'

/**
 * Editors with a document of their own follow the events of typing, which the engine leaves out where a script writes.
 * Without them such an editor loses the text, or falls apart because its HTML has changed under its hands.
 */
function mayWrite(editor: Element, text: string): boolean {
  const kind = { bubbles: true, cancelable: true, composed: true }
  // The engine tells of a selection that a script has made only when that script is over.
  document.dispatchEvent(new Event('selectionchange'))
  const range = getSelection()?.rangeCount ? getSelection()!.getRangeAt(0) : undefined
  const targetRanges = range ? [new StaticRange(range)] : []
  if (text === '') {
    const key = { key: 'Backspace', code: 'Backspace', keyCode: 8, ...kind }
    const inputType = 'deleteContentBackward'
    return (
      editor.dispatchEvent(new KeyboardEvent('keydown', key)) &&
      editor.dispatchEvent(new InputEvent('beforeinput', { inputType, targetRanges, ...kind }))
    )
  }
  const typing: InputEventInit = { inputType: 'insertText', data: text }
  if (text.includes('\n') && editor.matches(OF_PARAGRAPHS)) {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/plain', text)
    Object.assign(typing, { inputType: 'insertFromYank', data: null, dataTransfer })
  }
  if (!editor.dispatchEvent(new InputEvent('beforeinput', { ...typing, targetRanges, ...kind }))) return false
  const typed = document.createEvent('TextEvent') as TextEvent
  typed.initTextEvent('textInput', true, true, window, text)
  return editor.dispatchEvent(typed)
}

/** Writes in place of what is selected, as if the user typed; without a text it only takes that away. The user can undo it. */
export function writeText(text: string): boolean {
  const field = document.activeElement
  // A field with a pattern looks at the key that empties it.
  const isFollowed = field instanceof HTMLElement && (field.isContentEditable || text === '')
  if (isFollowed && !mayWrite(field, text)) return true
  return document.execCommand(text === '' ? 'delete' : 'insertText', false, text)
}
