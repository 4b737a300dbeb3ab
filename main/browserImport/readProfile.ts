import { join } from 'node:path'
import type { ImportOptions, ImportRunResult } from '../../messages/browserImport.ts'
import type { ImportItem } from '../../messages/places/places.ts'
import { chromiumBookmarks, chromiumHistory } from './chromium.ts'
import type { SourceBookmark, SourceVisit } from './cleaning.ts'
import { LockedError, withDatabase } from './databaseCopy.ts'
import { firefoxBookmarks, firefoxHistory } from './firefox.ts'
import { RETENTION_DAYS } from './limits.ts'
import { type DetectedBrowser, detect } from './profiles.ts'

const DAY = 24 * 60 * 60 * 1000
const RANGE_MS = { '90d': 90 * DAY, all: Number.POSITIVE_INFINITY }

/** What was read; the counts of what is new come with the writing. */
export interface ReadProfile {
  result: ImportRunResult
  items: ImportItem[]
}

interface Sources {
  /** Undefined when they were not asked for or could not be read. */
  bookmarks?: SourceBookmark[]
  history?: SourceVisit[]
  errors: string[]
}

/** One kind that can't be read leaves the other alone. */
function attempt<Result>(errors: string[], read: () => Result, name: string): Result | undefined {
  try {
    return read()
  } catch (error) {
    errors.push(name + (error as Error).message)
    return undefined
  }
}

type Profile = DetectedBrowser['profiles'][number]

function readChromium(browser: string, { dir, has }: Profile, wanted: ImportOptions, since: number): Sources {
  const errors: string[] = []
  const read = <Item>(name: string, isThere: boolean, source: () => Item[]) => {
    if (isThere) return attempt(errors, source, `${name}: `)
    errors.push(`${name}: this profile has no ${name.toLowerCase()} file.`)
    return []
  }
  return {
    errors,
    bookmarks: wanted.bookmarks ? read('Bookmarks', has.bookmarks, () => chromiumBookmarks(dir)) : undefined,
    history: wanted.history
      ? read('History', has.history, () => chromiumHistory(dir, browser, since))
      : undefined,
  }
}

function readFirefox(browser: string, { dir }: Profile, wanted: ImportOptions, since: number): Sources {
  const errors: string[] = []
  try {
    const read = withDatabase(join(dir, 'places.sqlite'), browser, database => ({
      bookmarks: wanted.bookmarks
        ? attempt(errors, () => firefoxBookmarks(database), 'Bookmarks: ')
        : undefined,
      history: wanted.history
        ? attempt(errors, () => firefoxHistory(database, since), 'History: ')
        : undefined,
    }))
    return { ...read, errors }
  } catch (error) {
    const name = error instanceof LockedError ? '' : 'Bookmarks and history: '
    return { errors: [name + (error as Error).message] }
  }
}

/** Makes one item of all that is known of an address. */
function mergeItems(bookmarks: readonly SourceBookmark[], history: readonly SourceVisit[]): ImportItem[] {
  const items = new Map<string, Required<ImportItem>>()
  const itemFor = (url: string, title: string) => {
    const item = items.get(url) ?? { url, title, bookmark: false, tags: [], added: 0, visits: 0, last: 0 }
    items.set(url, item)
    item.title ||= title
    return item
  }
  for (const { url, title, tags, added } of bookmarks) {
    const item = itemFor(url, title)
    if (!item.bookmark) item.added = added
    item.bookmark = true
    item.tags = [...new Set([...item.tags, ...tags])]
  }
  for (const { url, title, visits, last } of history) {
    const item = itemFor(url, title)
    item.visits = Math.max(item.visits, visits)
    item.last = Math.max(item.last, last)
  }
  return [...items.values()]
}

export function readProfile(wanted: ImportOptions, now = Date.now()): ReadProfile {
  const browser = detect().find(({ id }) => id === wanted.browser)
  const profile = browser?.profiles.find(({ key }) => key === wanted.profile)
  if (!browser || !profile) throw new Error('That browser profile is no longer there. Choose it again.')

  const since = wanted.history ? Math.max(0, now - RANGE_MS[wanted.history]) : 0
  const readFiles = browser.kind === 'firefox' ? readFirefox : readChromium
  const { bookmarks, history, errors } = readFiles(browser.name, profile, wanted, since)

  const marked = new Set(bookmarks?.map(({ url }) => url))
  const oldest = now - RETENTION_DAYS * DAY
  const kept = history?.filter(({ url, last }) => last >= oldest || marked.has(url)) ?? []

  return {
    items: mergeItems(bookmarks ?? [], kept),
    result: {
      browser: browser.name,
      profile: profile.name,
      bookmarks: bookmarks ? { read: bookmarks.length, unique: marked.size, added: 0, existing: 0 } : null,
      history:
        history && wanted.history
          ? {
              read: history.length,
              added: 0,
              existing: 0,
              skippedOld: history.length - kept.length,
              range: wanted.history,
            }
          : null,
      errors,
    },
  }
}
