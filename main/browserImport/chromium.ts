import { join } from 'node:path'
import {
  cleanTitle,
  type HistoryRow,
  isBookmarkAddress,
  readVisit,
  type SourceBookmark,
  type SourceVisit,
  tagOf,
} from './cleaning.ts'
import { withDatabase } from './databaseCopy.ts'
import { MAX_BOOKMARKS, MAX_HISTORY_ROWS, readJson } from './limits.ts'

const MAX_JSON_BYTES = 64 * 1024 * 1024
const MAX_DEPTH = 64
/** Times count from the year 1601 in microseconds, which makes them too large for a plain number. */
const WEBKIT_EPOCH_OFFSET_MS = 11_644_473_600_000

interface Node {
  type?: unknown
  name?: unknown
  url?: unknown
  date_added?: unknown
  children?: unknown
}

const isNode = (value: unknown): value is Node => typeof value === 'object' && value !== null

function webkitToMs(time: unknown): number {
  if (typeof time !== 'string' || !/^\d{1,18}$/.test(time)) return 0
  return Math.max(0, Number(BigInt(time) / 1000n) - WEBKIT_EPOCH_OFFSET_MS)
}

export function chromiumBookmarks(folder: string): SourceBookmark[] {
  const { roots } = readJson(join(folder, 'Bookmarks'), MAX_JSON_BYTES) as { roots?: unknown }
  const bookmarks: SourceBookmark[] = []

  function walk(node: unknown, depth: number, tags: string[]): void {
    if (!isNode(node) || depth > MAX_DEPTH || bookmarks.length >= MAX_BOOKMARKS) return
    if (node.type === 'url') {
      if (!isBookmarkAddress(node.url)) return
      bookmarks.push({
        url: node.url,
        title: cleanTitle(node.name),
        tags,
        added: webkitToMs(node.date_added),
      })
      return
    }
    if (!Array.isArray(node.children)) return
    // The outermost folders are the browser's own and say nothing about what is in them.
    const tag = depth > 0 ? tagOf(node.name) : ''
    for (const child of node.children) walk(child, depth + 1, tag ? [...tags, tag] : tags)
  }

  for (const root of Object.values(roots ?? {})) {
    if (isNode(root) && Array.isArray(root.children)) walk(root, 0, [])
  }
  return bookmarks
}

/** The pages visited since a time, the latest first. */
export function chromiumHistory(folder: string, browser: string, since: number): SourceVisit[] {
  return withDatabase(join(folder, 'History'), browser, database =>
    database
      .prepare<[number, number], HistoryRow>(
        `SELECT url, title, visit_count AS visits, last_visit_time / 1000 - ${WEBKIT_EPOCH_OFFSET_MS} AS last
        FROM urls WHERE hidden = 0 AND last >= ? ORDER BY last_visit_time DESC LIMIT ?`,
      )
      .all(since, MAX_HISTORY_ROWS)
      .flatMap(readVisit),
  )
}
