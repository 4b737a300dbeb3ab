import type { Database } from 'better-sqlite3'
import {
  cleanTitle,
  type HistoryRow,
  isBookmarkAddress,
  readVisit,
  type SourceBookmark,
  type SourceVisit,
  tagOf,
} from './cleaning.ts'
import { MAX_BOOKMARKS, MAX_HISTORY_ROWS } from './limits.ts'

/** Folders of the browser itself; the last one holds the tags, each as a folder of addresses. */
const FF_ROOTS = [
  'root________',
  'menu________',
  'toolbar_____',
  'unfiled_____',
  'mobile______',
  'tags________',
]
const TAGS_ROOT = 'tags________'
const MAX_DEPTH = 64

interface Folder {
  id: number
  parent: number
  title: string | null
  guid: string | null
}

interface BookmarkRow {
  parent: number
  title: string | null
  added: number | null
  url: string | null
  pageTitle: string | null
}

/** The folders around a bookmark, the innermost first. */
function chainOf(folders: ReadonlyMap<number, Folder>, parent: number): Folder[] {
  const chain: Folder[] = []
  for (let folder = folders.get(parent); folder && chain.length < MAX_DEPTH; ) {
    chain.push(folder)
    folder = folders.get(folder.parent)
  }
  return chain
}

export function firefoxBookmarks(database: Database): SourceBookmark[] {
  const folderRows = database.prepare<[], Folder>(
    'SELECT id, parent, title, guid FROM moz_bookmarks WHERE type = 2',
  )
  const folders = new Map(folderRows.all().map(folder => [folder.id, folder]))
  const rows = database.prepare<[], BookmarkRow>(
    `SELECT bookmark.parent, bookmark.title, bookmark.dateAdded / 1000 AS added, page.url, page.title AS pageTitle
    FROM moz_bookmarks AS bookmark JOIN moz_places AS page ON page.id = bookmark.fk WHERE bookmark.type = 1`,
  )
  const bookmarks: SourceBookmark[] = []
  const tagsByUrl = new Map<string, Set<string>>()

  for (const { parent, title, added, url, pageTitle } of rows.iterate()) {
    if (!isBookmarkAddress(url)) continue
    const chain = chainOf(folders, parent)
    const tagsRoot = chain.findIndex(({ guid }) => guid === TAGS_ROOT)
    if (tagsRoot > 0) {
      const tags = tagsByUrl.get(url) ?? new Set()
      tagsByUrl.set(url, tags.add(tagOf(chain[tagsRoot - 1]!.title)))
    } else if (tagsRoot === -1 && bookmarks.length < MAX_BOOKMARKS) {
      const own = chain.filter(({ guid }) => !FF_ROOTS.includes(guid ?? ''))
      const tags = own.toReversed().map(folder => tagOf(folder.title))
      bookmarks.push({ url, title: cleanTitle(title || pageTitle), tags, added: added ?? 0 })
    }
  }
  return bookmarks.map(bookmark => {
    const tags = new Set([...bookmark.tags, ...(tagsByUrl.get(bookmark.url) ?? [])])
    return { ...bookmark, tags: [...tags].filter(Boolean) }
  })
}

/** The pages visited since a time, the latest first. */
export const firefoxHistory = (database: Database, since: number): SourceVisit[] =>
  database
    .prepare<[number, number], HistoryRow>(
      `SELECT url, title, visit_count AS visits, last_visit_date / 1000 AS last
      FROM moz_places WHERE hidden = 0 AND visit_count > 0 AND last >= ?
      ORDER BY last_visit_date DESC LIMIT ?`,
    )
    .all(since, MAX_HISTORY_ROWS)
    .flatMap(readVisit)
