/** What no page shows as its text. */
const NOT_SHOWN = [
  'link, style, script, noscript, select, svg, details:not([open])',
  '.hidden, .visually-hidden, .visuallyhidden, .ad, .dialog, .modal',
  '[role="presentation"], [hidden], [style*="display:none"], [style*="display: none"]',
].join()

function isVisible(element: Element): boolean {
  const { offsetWidth = 0, offsetHeight = 0 } = element as Partial<HTMLElement>
  return offsetWidth > 0 || offsetHeight > 0 || element.getClientRects().length > 0
}

/** The text nodes that a reader sees of a document, in its order, without the elements that `leftOut` selects. */
export function visibleTextNodes(document: Document, leftOut: string): Text[] {
  const ignored = `${NOT_SHOWN}, ${leftOut}`
  const nodes: Text[] = []

  const waiting = [...(document.body?.childNodes ?? [])].reverse()
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    // A frame's nodes are instances of its own classes.
    if (node.nodeType === Node.TEXT_NODE) nodes.push(node as Text)
    if (node.nodeType !== Node.ELEMENT_NODE) continue
    const element = node as Element
    if (element.matches(ignored) || !isVisible(element)) continue
    for (let child = element.lastChild; child; child = child.previousSibling) waiting.push(child)
  }
  return nodes
}

/** The documents of a page's own frames that it may read. */
export const readableFrames = (): Document[] =>
  [...document.querySelectorAll('iframe')].flatMap(frame => frame.contentDocument ?? [])

/** Where the document of an element begins in the page: that of a frame begins at the frame. */
export function originOf({ ownerDocument }: Element): { x: number; y: number } {
  const frame = ownerDocument.defaultView?.frameElement
  if (!frame) return { x: 0, y: 0 }
  const { x, y } = frame.getBoundingClientRect()
  return { x: x + frame.clientLeft, y: y + frame.clientTop }
}

/** The article that reader view shows, which lies in a frame of its own. */
export const shownArticle = (): HTMLElement | undefined =>
  document.querySelector<HTMLIFrameElement>('iframe.reader-frame')?.contentDocument?.body
