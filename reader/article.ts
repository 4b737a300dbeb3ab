import { Readability } from '@mozilla/readability'
import { isViewable } from '../ext/viewers/addresses.ts'
import { cleanArticle } from './clean.ts'
import { extractDate, parseDate } from './date.ts'

/** A page's title often ends with the name of its site. */
const SITE_FOLLOWS = /\s*[|｜_]\s*|\s+[-–—·]\s+/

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
  if (headline && [title, title.split(SITE_FOLLOWS)[0]].includes(headline)) {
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
