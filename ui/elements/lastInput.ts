import type { Point } from './placement.ts'

/** Where the user last pressed in the window, and whether a key came after it. */
export const lastInput: { at: Point; isKey: boolean } = { at: { x: 0, y: 0 }, isKey: false }

const listen = { capture: true, passive: true }
const notePlace = (event: MouseEvent) => {
  lastInput.at = { x: event.clientX, y: event.clientY }
}

window.addEventListener('contextmenu', notePlace, listen)
window.addEventListener('pointerdown', notePlace, listen)
window.addEventListener('pointerdown', () => (lastInput.isKey = false), listen)
window.addEventListener('keydown', () => (lastInput.isKey = true), listen)
// A press in a web page shows itself here only by taking the focus away.
window.addEventListener('blur', () => (lastInput.isKey = false))
