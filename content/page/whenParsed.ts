/** In a window that a page has opened, our scripts can come after that moment. */
export function whenParsed(then: () => void): void {
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', then, { once: true })
  else then()
}
