/** A word in a text that the user can edit. */
export interface EditedWord {
  text: string
  /** Selects it, so that what is typed next takes its place. */
  select(): void
}

const WORD = /[\p{L}\p{M}](?:['’]?[\p{L}\p{M}])*/gu

function findWord(text: string, offset: number): { text: string; start: number; end: number } | undefined {
  for (const { 0: word, index } of text.matchAll(WORD)) {
    const end = index + word.length
    if (offset >= index && offset <= end) return { text: word, start: index, end }
  }
  return undefined
}

/** The word at a point of the view; nothing where the page wants no spelling check. */
export function wordAt(element: Element, x: number, y: number): EditedWord | undefined {
  if (!(element instanceof HTMLElement) || !element.spellcheck || element.matches('[type=password]'))
    return undefined
  const caret = document.caretPositionFromPoint(x, y)
  if (!caret) return undefined
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    const word = findWord(element.value, caret.offset)
    return word && { text: word.text, select: () => element.setSelectionRange(word.start, word.end) }
  }
  const { offsetNode } = caret
  if (!element.isContentEditable || !(offsetNode instanceof Text)) return undefined
  const word = findWord(offsetNode.data, caret.offset)
  return (
    word && {
      text: word.text,
      select: () => getSelection()?.setBaseAndExtent(offsetNode, word.start, offsetNode, word.end),
    }
  )
}
