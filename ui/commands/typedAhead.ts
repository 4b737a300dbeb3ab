import { webviews } from '../webviews/webviews.ts'

/** The shortcut and the letters after it come by different ways, and either may be first. */
const WAITS_FOR_FIELD = 500
/** The fields that a shortcut opens. What a page's process says never reaches any other. */
const FIELDS = '#tab-editor-input, #findinpage-input, #corv-ts-input'

let waiting: { text: string; since: number }[] = []
/** How much of the field's text came by way of a page. It stands before all that the user has typed here. */
let length = 0
let isTypedInto = false

function put(field: HTMLInputElement, text: string): void {
  const isErased = text === '\b'
  if (isErased && length === 0) return
  if (isTypedInto) {
    const { selectionStart, selectionEnd } = field
    const shift = isErased ? -1 : text.length
    field.setRangeText(isErased ? '' : text, isErased ? length - 1 : length, length)
    field.setSelectionRange((selectionStart ?? 0) + shift, (selectionEnd ?? 0) + shift)
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  } else document.execCommand(isErased ? 'delete' : 'insertText', false, text)
  length += isErased ? -1 : text.length
}

function deliver(): void {
  const field = document.activeElement
  waiting = waiting.filter(({ since }) => performance.now() - since < WAITS_FOR_FIELD)
  if (!(field instanceof HTMLInputElement && field.matches(FIELDS))) return
  for (const { text } of waiting.splice(0)) put(field, text)
}

/** Puts the first letters after a shortcut, which a busy page still got, into the field that they were meant for. */
export function receiveTypedAhead(): void {
  webviews.bindEvent('typed-ahead', (_, text) => {
    waiting.push({ text, since: performance.now() })
    deliver()
  })
  addEventListener('focusin', () => {
    length = 0
    isTypedInto = false
    // Whoever opens the field fills and selects it first.
    queueMicrotask(deliver)
  })
  addEventListener('beforeinput', () => {
    isTypedInto = true
  })
}
