import { withoutFragment } from '../../ext/addresses.ts'
import { whenLoaded } from '../page/whenLoaded.ts'
import { whenParsed } from '../page/whenParsed.ts'
import { readableFrames, visibleTextNodes } from '../visibleText.ts'

const SETTLES = 500
/** One picture that never comes must not keep a page out of the history. */
const PATIENCE = 5000
const MAX_LENGTH = 300_000

/** What stands round the text of every page of a site. */
const LEFT_OUT = 'header, nav, footer'

/** What a reader sees of a document, as one line. */
function extractPageText(document: Document): string {
  const texts = visibleTextNodes(document, LEFT_OUT).map(({ data }) => data)
  const description = document.head.querySelector<HTMLMetaElement>('meta[name="description"]')
  if (description) texts.push(description.content)
  return texts.join(' ').trim().replace(/\s+/g, ' ')
}

/** Waits for no frame: a page in the background draws none. */
function report(): void {
  if (!document.body || !document.head) return
  const frames = readableFrames()
    .filter(({ body, head }) => body && head)
    .map(frame => `. ${extractPageText(frame)}`)
  const extractedText = (extractPageText(document) + frames.join('')).slice(0, MAX_LENGTH)
  corvellaPage.send('pageData', { extractedText })
}

/** A viewer of ours gets its document after its own load, and says that it is busy until then. */
function whenShown(then: () => void): void {
  if (!corvellaPage.isInternal || !document.body?.ariaBusy) then()
  else new MutationObserver(then).observe(document.body, { attributeFilter: ['aria-busy'] })
}

/** Tells the page's text for the history, after each load and whenever the page turns itself into another one. */
export function reportText(): void {
  if (!corvellaPage.isTopFrame) return
  const isLoaded = new Promise<void>(whenLoaded)
  const isLate = new Promise(resolve => whenParsed(() => setTimeout(resolve, PATIENCE)))
  Promise.race([isLoaded, isLate]).then(() => {
    whenShown(() => setTimeout(report, SETTLES))
    reportChanges()
  })
}

/** A page that only replaces its address is the same page still: some write all that the user does into it. */
function reportChanges(): void {
  let shown = withoutFragment(location.href)
  let timer: ReturnType<typeof setTimeout> | undefined
  navigation.addEventListener('currententrychange', ({ navigationType }) => {
    const before = shown
    shown = withoutFragment(location.href)
    if (navigationType !== 'push' || shown === before) return
    clearTimeout(timer)
    timer = setTimeout(report, SETTLES)
  })
}
