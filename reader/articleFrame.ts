import type { Theme } from '../pages/shared/viewer/chooseTheme.ts'
import { documentAddress } from '../pages/shared/viewer/document.ts'
import type { Article } from './article.ts'
import { WITHIN_ARTICLE } from './clean.ts'
import { formatDate } from './date.ts'

const BAR_HEIGHT = 68
/** Keeps the height from swinging between one with a scroll bar and one without. */
const SLACK = 1.01

/**
 * It is the policy that keeps scripts out, and not the sandbox: that would also silence the browser's own listeners,
 * and with them its shortcuts and the page menu. Pop-ups are the links that the user opens in a new tab.
 */
const ALLOWED = [
  'same-origin',
  'scripts',
  'top-navigation',
  'downloads',
  'modals',
  'popups',
  'popups-to-escape-sandbox',
]
const SKELETON = `<meta http-equiv="Content-Security-Policy" content="script-src 'none'; frame-src 'none'">
  <link rel="stylesheet" href="readerContent.css">`

const frame = document.createElement('iframe')
let theme: Theme = 'light'

function make(tag: string, className: string, ...content: (string | Node)[]): HTMLElement {
  const element = Object.assign(document.createElement(tag), { className })
  element.append(...content)
  return element
}

export function articleBlock(article: Article, hostname: string): HTMLElement {
  const { title, byline, date, content, language, direction } = article
  const authors = byline + (date ? ` (${formatDate(date)})` : '')
  const block = make('main', 'reader-main', make('h1', 'article-title', title))
  if (authors) block.append(make('h2', 'article-authors', authors))
  block.append(content)
  block.setAttribute('domain', hostname)
  return Object.assign(block, { lang: language, dir: direction })
}

/** Stands in the place of an article. */
export const noticeBlock = (text: string): HTMLElement => make('main', 'reader-main', make('em', '', text))

/** A jump to a footnote adds nothing to the history: "back" leaves the article. */
function jumpWithinArticle(event: MouseEvent): void {
  const href = (event.target as Element).closest('a')?.getAttribute('href')
  if (!href?.startsWith(WITHIN_ARTICLE)) return
  event.preventDefault()
  frame.contentWindow?.location.replace(href)
}

/** The engine hands the other keys that scroll on to the page around the frame, but not this one. */
function scrollBySpace(event: KeyboardEvent): void {
  const { key, target, shiftKey, ctrlKey, altKey, metaKey } = event
  if (key !== ' ' || ctrlKey || altKey || metaKey || (target as Element).closest('summary, audio, video'))
    return
  event.preventDefault()
  scrollBy({ top: (shiftKey ? -1 : 1) * 0.875 * innerHeight, behavior: 'smooth' })
}

/** Shows a block in a frame that runs no scripts, whatever the cleaning may have missed. */
export async function showInFrame(block: HTMLElement): Promise<void> {
  frame.className = 'reader-frame'
  frame.title = document.title
  frame.sandbox.add(...ALLOWED.map(right => `allow-${right}`))
  frame.style.height = `${innerHeight - BAR_HEIGHT}px`
  // Without its theme it would be a white flash.
  frame.style.visibility = 'hidden'
  frame.srcdoc = SKELETON
  await new Promise(resolve => {
    frame.addEventListener('load', resolve, { once: true })
    document.body.append(frame)
  })

  const page = frame.contentDocument!
  page.title = document.title
  page.documentElement.style.setProperty('--article-address', JSON.stringify(documentAddress?.href ?? ''))
  setFrameTheme(theme)
  page.body.append(block)
  frame.style.visibility = ''
  page.addEventListener('click', jumpWithinArticle)
  page.addEventListener('keydown', scrollBySpace)
  const setReaderFrameSize = () => {
    frame.style.height = `${block.scrollHeight * SLACK}px`
  }
  setReaderFrameSize()
  // Pictures arrive, boxes open and the window changes.
  new ResizeObserver(setReaderFrameSize).observe(block)
  // Space and the arrow keys scroll the article.
  requestAnimationFrame(() => frame.focus({ preventScroll: true }))
}

export function setFrameTheme(chosen: Theme): void {
  theme = chosen
  frame.contentDocument?.body?.setAttribute('theme', theme)
}

export function printArticle(): void {
  frame.contentWindow?.print()
}
