/**
 * In a window that a page has opened, our scripts can come after the load. They always do in an empty document, such as
 * a tab starts on, which counts for nothing. But a frame's page takes over the window of that document, and our scripts
 * with it, if the page around has looked in there before.
 */
export function whenLoaded(then: () => void): void {
  if (document.readyState === 'complete' && location.protocol !== 'about:') then()
  else addEventListener('load', then, { once: true })
}
