let isDue = false

function readColor(): void {
  isDue = false
  const frame = getComputedStyle(document.body).getPropertyValue('--border-color')
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', frame)
}

/** The system's thin border round the window takes the frame's colour. */
export function colorBorder(): void {
  // Reading it works out all styles, and the boot changes them several times in one go.
  if (!isDue) queueMicrotask(readColor)
  isDue = true
}
