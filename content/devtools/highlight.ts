const SHOWN_FOR = 2000
const OUTLINE = { outline: '3px solid #ff2bd6', outlineOffset: '2px' }

let shown: Animation | undefined

/** An animation lies above the element's own style, so there is nothing to put back. */
export function highlight(selector: string): void {
  const element = document.querySelector(selector)
  if (!element) return
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  shown?.cancel()
  shown = element.animate([OUTLINE, OUTLINE], SHOWN_FOR)
}
