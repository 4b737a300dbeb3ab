import { Readability } from '@mozilla/readability'
import { isViewable } from '../ext/viewers/addresses.ts'
import { cleanArticle } from './clean.ts'
import { extractDate, parseDate } from './date.ts'

/** What stands between a page's headline and the name of its site. Chinese and Japanese are written without spaces. */
const SEPARATOR = /\s*[|｜_]\s*|\s+[-–—·]\s+|(?<=[\u3000-\u9fff\uff00-\uffef])[-–—]/g

export interface Article {
  title: string
  byline: string
  date?: Date
  language: string
  direction: string
  content: DocumentFragment
}

/** A document that runs and loads nothing, and whose addresses count from where it came. */
export function parsePage(text: string, address: URL): Document {
  const page = new DOMParser().parseFromString(text, 'text/html')
  const ownBase = URL.parse(page.querySelector('base[href]')?.getAttribute('href') ?? '', address)
  for (const each of page.querySelectorAll('base')) each.remove()
  const base = page.createElement('base')
  base.href = (ownBase && isViewable(ownBase.href) ? ownBase : address).href
  page.head.append(base)
  return page
}

/** Whether a page's title is its headline, alone or with the name of the site before or after it. */
const isTitleOf = (headline: string, title: string): boolean =>
  title === headline ||
  [...title.matchAll(SEPARATOR)].some(({ 0: separator, index }) =>
    [title.slice(0, index), title.slice(index + separator.length)].includes(headline),
  )

/** The article in a page, which is of no use afterwards. */
export function extractArticle(page: Document, address: URL): Article | undefined {
  const date = extractDate(page, address)
  const found = new Readability(page).parse()
  if (!found?.content) return undefined
  let title = found.title ?? ''
  const content = cleanArticle(found.content, address)
  // The parser knows a title again only by its Latin letters.
  const heading = content.querySelector('h1, h2')
  const headline = heading?.textContent.trim()
  if (headline && isTitleOf(headline, title)) {
    title = headline
    heading?.remove()
  }
  return {
    title,
    byline: found.byline ?? '',
    date: parseDate(found.publishedTime) ?? date,
    language: found.lang ?? '',
    direction: found.dir ?? 'auto',
    content,
  }
}
