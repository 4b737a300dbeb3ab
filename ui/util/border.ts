/** The system's thin border round the window takes the frame's colour. */
export function colorBorder(): void {
  const frame = getComputedStyle(document.body).getPropertyValue('--border-color')
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', frame)
}
