import { urlParser } from '../util/urlParser.ts'
import { createLazyList } from './lazyList.ts'
import { createHeading, createItem } from './searchbarItem.ts'

const SEPARATORS = ['|', ':', ' - ', ' — ']
const SHORT = 5
const SHORT_PART = 0.3

/** A page's title without the name of its site, which many sites put at the end. */
function getRealTitle(title: string): string {
  if (urlParser.isURL(title)) return title
  for (const separator of SEPARATORS) {
    const end = title.lastIndexOf(separator)
    if (end === -1) continue
    const { length } = title.slice(end + separator.length).trim()
    if (length < SHORT || length <= SHORT_PART * title.length) return title.slice(0, end)
  }
  return title
}

/** A page's address without what nobody reads. Ports stay: the servers of a developer differ by nothing else. */
function getShortAddress(url: string): string {
  const address = urlParser.getSourceURL(url)
  const port = URL.parse(address)?.port
  return urlParser.prettyURL(address).replace(/^[^/]*/, host => (port ? `${host}:${port}` : host))
}

/** What the lists of pages, tasks and bookmarks are drawn with. */
export const searchbarUtils = { createItem, createHeading, createLazyList, getRealTitle, getShortAddress }
