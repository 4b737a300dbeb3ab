import { clamp } from '../../ext/clamp.ts'
import { cleanText } from '../../ext/cleanText.ts'

/** Values from other browsers' files, made fit for ours. */

const MAX_URL = 5000
const MAX_TITLE = 1000
const MAX_TAG = 100
const MAX_VISITS = 1_000_000

export interface SourceBookmark {
  url: string
  title: string
  /** The folders, the outermost first, and then the tags that the other browser has itself. */
  tags: string[]
  /** In ms since 1970; 0 when unknown. */
  added: number
}

export interface SourceVisit {
  url: string
  title: string
  visits: number
  /** In ms since 1970. */
  last: number
}

export interface HistoryRow {
  url: unknown
  title: unknown
  visits: unknown
  last: unknown
}

const isAddress = (url: unknown, schemes: RegExp): url is string =>
  typeof url === 'string' && url.length <= MAX_URL && schemes.test(url)

export const isBookmarkAddress = (url: unknown): url is string => isAddress(url, /^(?:https?|file):\/\//i)

export const cleanTitle = (title: unknown): string =>
  typeof title === 'string' ? cleanText(title, MAX_TITLE) : ''

/** The tag that stands for a folder; an empty text when it has no name. Commas part tags, so none holds one. */
export const tagOf = (folder: unknown): string =>
  cleanTitle(folder)
    .replace(/[\s,]+/g, '-')
    .slice(0, MAX_TAG)

export function readVisit({ url, title, visits, last }: HistoryRow): SourceVisit[] {
  if (!isAddress(url, /^https?:\/\//i) || !(Number(last) > 0)) return []
  const count = clamp(Math.trunc(Number(visits)) || 1, 1, MAX_VISITS)
  return [{ url, title: cleanTitle(title), visits: count, last: Math.trunc(Number(last)) }]
}
