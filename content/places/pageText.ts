const SETTLES = 500
const MAX_LENGTH = 300_000

/** Frames of the page round the text, and what the page does not show. */
const IGNORED = [
  'link, style, script, noscript, select, svg, header, nav, footer',
  '.hidden, .visually-hidden, .visuallyhidden, .ad, .dialog, .modal',
  '[role="presentation"], [hidden], [style*="display:none"], [style*="display: none"]',
  'details:not([open])',
].join()

function isVisible(element: Element): boolean {
  const { offsetWidth = 0, offsetHeight = 0 } = element as Partial<HTMLElement>
  return offsetWidth > 0 || offsetHeight > 0 || element.getClientRects().length > 0
}

/** What a reader sees of a document, as one line. */
export function extractPageText(document: Document): string {
  const walker = document.createTreeWalker(
    document.body,
    NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT,
    node => {
      if (node instanceof Text) return NodeFilter.FILTER_ACCEPT
      const element = node as Element
      const isLeftOut = element.matches(IGNORED) || !isVisible(element)
      return isLeftOut ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
    },
  )
  const texts: string[] = []
  while (walker.nextNode()) texts.push(walker.currentNode.nodeValue ?? '')
  const description = document.head.querySelector<HTMLMetaElement>('meta[name="description"]')
  if (description) texts.push(description.content)
  return texts.join(' ').trim().replace(/\s+/g, ' ')
}

function textOfFrame(frame: HTMLIFrameElement): string {
  try {
    return frame.contentDocument ? `. ${extractPageText(frame.contentDocument)}` : ''
  } catch {
    return ''
  }
}

/** Waits for no frame: a page in the background draws none. */
function report(): void {
  if (!document.body || !document.head) return
  const frames = [...document.querySelectorAll('iframe')].map(textOfFrame)
  const extractedText = (extractPageText(document) + frames.join('')).slice(0, MAX_LENGTH)
  corvellaPage.send('pageData', { extractedText })
}

const withoutFragment = (url: string) => url.split('#', 1)[0]

/** Tells the page's text for the history, after each load and whenever the page turns itself into another one. */
export function reportText(): void {
  if (!corvellaPage.isTopFrame) return
  addEventListener('load', () => setTimeout(report, SETTLES))

  let shown = withoutFragment(location.href)
  navigation.addEventListener('currententrychange', ({ navigationType }) => {
    const before = shown
    shown = withoutFragment(location.href)
    if (navigationType === 'push' && shown !== before) setTimeout(report, SETTLES)
  })
}
