/**
 * With Control, Shift and U a GTK program such as the engine begins to take a character by its number. Where the press is
 * the browser's, a "u" would stay in the field, and what is typed next would be taken for digits.
 */
export const beginsCharacterEntry = ({ code, ctrlKey, shiftKey, altKey }: KeyboardEvent): boolean =>
  navigator.platform.startsWith('Linux') && code === 'KeyU' && ctrlKey && shiftKey && !altKey

/** The entry ends when the focus moves, and its "u" comes a moment after the press. */
export function endCharacterEntry(event: KeyboardEvent): void {
  const [field] = event.composedPath()
  if (!(field instanceof HTMLElement) || field === document.body) return
  field.blur()
  setTimeout(() => {
    if (document.activeElement === document.body) field.focus({ preventScroll: true })
  })
}
