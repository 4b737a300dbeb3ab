import { cleanText, cutText } from '../../ext/cleanText.ts'
import { isRecord } from '../../messages/define.ts'

export interface BookmarkValue {
  title: string
  /** Without white space. */
  tags: string[]
}

export interface HistoryValue {
  title: string
  /** In ms since 1970. */
  lastVisit: number
  visitCount: number
}

const MAX_TAGS = 30

const normTitle = (title: unknown): string => cleanText(title, 300)

function normTags(tags: unknown): string[] {
  const kept = new Set<string>()
  for (const tag of Array.isArray(tags) ? tags : []) {
    if (kept.size === MAX_TAGS) break
    if (typeof tag === 'string') kept.add(cutText(tag.trim().replace(/\s+/g, '-'), 60))
    kept.delete('')
  }
  return [...kept]
}

export const normBookmark = (value: unknown): BookmarkValue | undefined =>
  isRecord(value) ? { title: normTitle(value.title), tags: normTags(value.tags) } : undefined

/** The tags of both, and else what the first one has. */
export const joinBookmarks = (first: BookmarkValue, second: BookmarkValue): BookmarkValue => ({
  ...first,
  tags: normTags([...first.tags, ...second.tags]),
})

/** The last one that a date can tell, in ms. */
const LAST_TIME = 8.64e15

const isAtLeast = (value: unknown, least: number): value is number =>
  Number.isFinite(value) && Number(value) >= least

export function normHistory(value: unknown): HistoryValue | undefined {
  if (!isRecord(value)) return undefined
  const { title, lastVisit, visitCount } = value
  if (!isAtLeast(lastVisit, 1) || lastVisit > LAST_TIME || !isAtLeast(visitCount, 1)) return undefined
  return { title: normTitle(title), lastVisit: Math.floor(lastVisit), visitCount: Math.floor(visitCount) }
}
