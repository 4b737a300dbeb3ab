import { type Range, startOf } from '../../messages/sites/siteData.ts'
import { forgetVisits } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { swallow } from '../util/debug.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'

export const RANGE_LABELS: Record<Range, string> = {
  hour: 'Last hour',
  day: 'Last 24 hours',
  week: 'Last 7 days',
  month: 'Last 4 weeks',
  all: 'All time',
}

export const TITLES = {
  history: 'Browsing history',
  downloads: 'Download history',
  cookies: 'Cookies and other site data',
  cache: 'Cached images and files',
  permissions: 'Site permissions',
}
export type Item = keyof typeof TITLES

export type Choice = { range: Range } & Record<Item, boolean>

export interface ResultLine {
  title: string
  detail: string
  succeeded: boolean
}

const done = (item: Item, detail: string): ResultLine => ({ title: TITLES[item], detail, succeeded: true })

const failed = (title: string, error?: string): ResultLine => ({
  title,
  detail: error || 'could not be cleared',
  succeeded: false,
})

const rangeNote = (range: Range) => `(${RANGE_LABELS[range].toLowerCase()})`

async function clearHistory(range: Range, since: number): Promise<ResultLine> {
  const removed = await places.deleteHistorySince(since)
  await forgetVisits(since).catch(swallow)
  // A list that is open under the dialog would still show what is gone.
  searchbar.showResults(searchbar.associatedInput?.value ?? '')
  return removed < 0
    ? failed(TITLES.history)
    : done('history', `${plural(removed, 'page')} ${rangeNote(range)}`)
}

async function clearDownloads(range: Range, since: number): Promise<ResultLine> {
  const answer = await ipc.invoke('dl:clearSince', since).catch(refusal)
  const { downloadManager } = await import('../downloads/downloadManager.ts')
  const finished = downloadManager.removeFinished()
  if (!answer.ok) return failed(TITLES.downloads, answer.error)
  const bar = finished > 0 ? `; ${plural(finished, 'finished item')} removed from the download bar` : ''
  return done(
    'downloads',
    `${plural(answer.removed, 'entry', 'entries')} ${rangeNote(range)}${bar} (files kept)`,
  )
}

async function clearSites({ range, cookies, cache, permissions }: Choice): Promise<ResultLine[]> {
  const answer = await ipc
    .invoke('site:clearBrowsingData', { range, cookies, cache, permissions })
    .catch(refusal)
  if (!answer.ok) return [failed('Cookies, cache and permissions', answer.error)]
  return [
    answer.cookies &&
      done('cookies', `${plural(answer.cookies.removed, 'cookie')} and all site storage (all time)`),
    answer.cache && done('cache', 'cleared (all time)'),
    answer.permissions &&
      done('permissions', `${plural(answer.permissions.removed, 'decision')} ${rangeNote(range)}`),
  ].filter(line => line !== undefined)
}

/** Clears what was chosen, one kind after the other. A step that fails does not stop the later ones. */
export async function clearChosen(choice: Choice): Promise<ResultLine[]> {
  const { range } = choice
  const since = startOf(range)
  const lines: ResultLine[] = []
  if (choice.history) lines.push(await clearHistory(range, since))
  if (choice.downloads) lines.push(await clearDownloads(range, since))
  if (choice.cookies || choice.cache || choice.permissions) lines.push(...(await clearSites(choice)))
  return lines
}
