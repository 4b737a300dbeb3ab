/**
 * In a window that a page has opened, our scripts can come after the load. They always do in the empty page that a tab
 * starts on, which counts for nothing.
 */
export function whenLoaded(then: () => void): void {
  if (document.readyState !== 'complete') addEventListener('load', then, { once: true })
  else if (location.protocol !== 'about:') then()
}
