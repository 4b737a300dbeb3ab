const FIELD = 'input, textarea, [contenteditable]'

/** On Linux a middle click also pastes into the field that has the keyboard, wherever in the window it lands. */
export function pasteOnlyInFields(): void {
  addEventListener('mouseup', event => {
    const isInField = event.target instanceof Element && event.target.closest(FIELD) !== null
    if (event.button === 1 && !isInField) event.preventDefault()
  })
}
