import type { Failure, Place } from '../../messages/places/places.ts'
import { make } from '../elements/make.ts'
import { neighbours } from '../neighbours.ts'
import { places } from '../places/places.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { urlParser } from '../util/urlParser.ts'
import { findBookmarks } from './bookmarks.ts'

interface MarkupPolicy {
  createHTML(html: string): string
}

/** Missing in TypeScript's types of the page. */
declare const trustedTypes: { createPolicy(name: string, rules: MarkupPolicy): MarkupPolicy }

const DAY = 24 * 60 * 60 * 1000
const BACKUP_INTERVAL = 3 * DAY
const FIRST_CHECK = 10_000
/** A shorter text comes from a lost database: it must not replace the bookmarks' last copy. */
const MIN_BACKUP_LENGTH = 512

/** So many links are on their way at once: searches find their turn between them. */
const BATCH = 50

let policy: MarkupPolicy | undefined

/** What the parser makes of a file is only read: no script of it runs, and nothing of it gets into the window. */
function parse(html: string): Document {
  policy ??= trustedTypes.createPolicy('bookmarks', { createHTML: text => text })
  return new DOMParser().parseFromString(policy.createHTML(html), 'text/html')
}

/** The name of the nearest folder, as a tag; commas part tags. */
function folderTag(link: Element): string[] {
  for (let element = link.parentElement; element; element = element.parentElement) {
    const heading = element.firstElementChild
    if (heading?.localName === 'h3') return [heading.textContent.replace(/,\s*|\s/g, '-')]
  }
  return []
}

function readLink(link: Element) {
  const added = Number.parseInt(link.getAttribute('add_date') ?? '', 10) * 1000
  return {
    url: link.getAttribute('href') ?? '',
    title: link.textContent,
    lastVisit: Math.min(added || Date.now(), Date.now()),
    tags: [...folderTag(link), ...(link.getAttribute('tags') || '').split(',')].filter(Boolean),
  }
}

async function saveLink({ url, lastVisit, ...fields }: ReturnType<typeof readLink>): Promise<Failure | null> {
  const known = await places.getItem(url)
  // A page visited since it was bookmarked keeps its place in the history.
  const latest = known?.visitCount ? Math.max(known.lastVisit, lastVisit) : lastVisit
  return places.updateItem(url, { ...fields, isBookmarked: true, lastVisit: latest })
}

function createEntry({ url, title, lastVisit, tags }: Place): (Node | string)[] {
  const link = make('a', '', title)
  link.setAttribute('href', urlParser.getSourceURL(url))
  link.setAttribute('add_date', String(Math.round(lastVisit / 1000)))
  if (tags.length > 0) link.setAttribute('tags', tags.join(','))
  // Without the line ends some browsers don't read the file.
  return [make('dt', '', link), '\n']
}

async function backUp(): Promise<void> {
  const last = settings.get('lastBookmarksBackup')
  if (typeof last === 'number' && Date.now() - last <= BACKUP_INTERVAL) return
  const html = await bookmarkConverter.exportAll()
  if (html.length > MIN_BACKUP_LENGTH) await ipc.invoke('saveBookmarksBackup', html)
}

const checkBackup = () => backUp().catch(error => console.warn('error generating bookmarks backup', error))

/** Bookmarks as the HTML text that every browser reads and writes. */
export const bookmarkConverter = {
  openFile: (): Promise<string | undefined> =>
    ipc.invoke('openTextFile', { filters: [{ name: 'HTML files', extensions: ['htm', 'html'] }] }),

  /** Gives the number of links taken, once they are stored. */
  async import(html: string): Promise<number> {
    const links = [...parse(html).querySelectorAll('a')]
      .map(readLink)
      .filter(({ url }) => /^(?:https?|file):/.test(url))
    let failed = 0
    for (let start = 0; start < links.length; start += BATCH) {
      const writes = await Promise.all(links.slice(start, start + BATCH).map(saveLink))
      failed += writes.filter(Boolean).length
    }
    if (failed > 0) throw new Error(`${failed} of ${links.length} bookmarks couldn't be saved`)
    return links.length
  },

  async exportAll(): Promise<string> {
    const bookmarks = await findBookmarks()
    const list = make('dl', '', ...bookmarks.flatMap(createEntry))
    const { body } = document.implementation.createHTMLDocument()
    body.append(make('h1', '', 'Bookmarks'), make('dl', '', make('dt', '', list)))
    return body.outerHTML
  },

  initialize(): void {
    setTimeout(checkBackup, FIRST_CHECK)
    setInterval(checkBackup, DAY)
  },
}

neighbours.bookmarkConverter = bookmarkConverter
