import { isOuterLink } from '../ext/viewers/addresses.ts'
import { pictureAddress } from './clean.ts'

const CANDIDATES = '[class*="menu"] a, [class*="navigation"] a, header li a, [role="tabpanel"] a, nav a'
const MAX_TEXT_LENGTH = 64
/** About one line. */
const MAX_BAR_LENGTH = 125
const GAP_LENGTH = 2

const directoryOf = ({ pathname }: URL) => pathname.slice(0, pathname.lastIndexOf('/'))
const siteOf = ({ hostname }: URL) => hostname.replace('www.', '')

/** Where a link leads, if that is another section of the article's site. */
function sectionOf(link: Element, article: URL): URL | undefined {
  const href = link.getAttribute('href')
  if (!href || href.startsWith('#') || link.closest('[class*="social"]')) return undefined
  const target = URL.parse(href, article)
  if (!target || !isOuterLink(target.href) || siteOf(target) !== siteOf(article)) return undefined
  const { length } = link.textContent.trim().replace(/\s+/g, ' ')
  const isSection = length > 0 && length <= MAX_TEXT_LENGTH && directoryOf(target) !== directoryOf(article)
  return isSection ? target : undefined
}

function* sectionLinks(page: Document, article: URL): Generator<HTMLElement> {
  const seen = new Set<string>()
  let length = 0
  for (const candidate of page.querySelectorAll(CANDIDATES)) {
    const target = sectionOf(candidate, article)
    if (!target || seen.has(target.href)) continue
    seen.add(target.href)
    const text = candidate.textContent
    length += text.length + GAP_LENGTH
    if (length > MAX_BAR_LENGTH) return
    const link = Object.assign(document.createElement('a'), { href: target.href, text, title: text })
    link.classList.toggle('selected', target.pathname !== '/' && article.href.startsWith(target.href))
    yield link
  }
}

function siteIconLink({ origin, hostname }: URL): HTMLElement {
  const icon = Object.assign(new Image(), { className: 'site-icon', alt: hostname })
  icon.addEventListener('load', () => icon.classList.add('loaded'))
  icon.src = pictureAddress(`${origin}/favicon.ico`) ?? ''
  const link = Object.assign(document.createElement('a'), { href: origin, title: hostname })
  link.append(icon)
  return link
}

/** Fills the bar above the article with the site's icon and sections. */
export function extractAndShowNavigation(page: Document, article: URL, bar: HTMLElement): void {
  // A local file has no site.
  if (!isOuterLink(article.href)) return
  bar.append(siteIconLink(article))
  try {
    for (const link of sectionLinks(page, article)) bar.append(link)
  } catch (error) {
    console.warn('error extracting navigation links', error)
  }
}
