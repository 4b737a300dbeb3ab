import type { ImportRunResult } from '../../messages/browserImport.ts'
import { count, plural } from '../util/plural.ts'

export interface Summary {
  headline: string
  /** Where it came from. */
  source?: string
  rows: { title: string; text: string }[]
  errors: string[]
}

export const weeksOf = (days: number): number => Math.round(days / 7)

type Counts<Kind extends 'bookmarks' | 'history'> = NonNullable<ImportRunResult[Kind]>

function bookmarksText({ added, existing }: Counts<'bookmarks'>): string {
  const known = existing > 0 ? `, ${count(existing)} already bookmarked (not added twice)` : ''
  return `${plural(added, 'new bookmark')}${known}. Folders became tags.`
}

function historyText({ added, existing, skippedOld }: Counts<'history'>, weeks: number): string {
  const known =
    existing > 0 ? `, ${plural(existing, 'page')} already in your history (updated, not duplicated)` : ''
  const skipped = plural(skippedOld, 'entry', 'entries')
  const old =
    skippedOld > 0
      ? ` ${skipped} older than ${weeks} weeks skipped: Corvella keeps ${weeks} weeks of history.`
      : ''
  return `${plural(added, 'new page')}${known}.${old}`
}

const headlineOf = (...parts: (string | null)[]): string => {
  const named = parts.filter(Boolean)
  return named.length > 0 ? `Imported ${named.join(', ')}` : 'Nothing was imported'
}

/** Tells the user what came of an import from another browser. */
export function summarize(result: ImportRunResult, retentionDays: number): Summary {
  const { browser, profile, bookmarks, history, errors } = result
  const rows: Summary['rows'] = []
  if (bookmarks) rows.push({ title: 'Bookmarks', text: bookmarksText(bookmarks) })
  if (history) {
    const range = history.range === 'all' ? 'all' : 'last 90 days'
    rows.push({ title: `Browsing history (${range})`, text: historyText(history, weeksOf(retentionDays)) })
  }
  return {
    headline: headlineOf(
      bookmarks && plural(bookmarks.added, 'bookmark'),
      history && plural(history.added, 'history entry', 'history entries'),
    ),
    source: `From ${browser} (${profile})`,
    rows,
    errors,
  }
}

export const summarizeHtml = (links: number): Summary => ({
  headline: headlineOf(plural(links, 'bookmark')),
  rows: [
    {
      title: 'Bookmarks',
      text: `${plural(links, 'link')} read from the HTML file (Corvella's HTML import). Links you already had are not added twice, but their tags are replaced by the file's folder.`,
    },
  ],
  errors: [],
})

export const summarizeFailure = (error: string): Summary => ({
  headline: headlineOf(),
  rows: [],
  errors: [error],
})
