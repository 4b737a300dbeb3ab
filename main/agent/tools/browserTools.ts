import { setTimeout as sleep } from 'node:timers/promises'
import { clamp } from '../../../ext/clamp.ts'
import { day, minute } from '../../../ext/clock/clock.ts'
import type { Place } from '../../../messages/places/places.ts'
import { places } from '../../places/history.ts'
import { consoleLogs, MAX_CONSOLE_LINES } from '../consoleLogs.ts'
import type { Actor } from '../sessions.ts'
import { uiRequest } from '../uiRequest.ts'
import { beforeSelecting, moveToTab, selectedContents, selectedPage } from './selectedTab.ts'

const limited = (limit: number | undefined, usual: number, most: number) => clamp(limit || usual, 1, most)

export async function listTabs({ window }: Actor): Promise<string> {
  const tabs = await uiRequest(window, 'list-tabs', undefined)
  if (!tabs) throw new Error('The window could not list its tabs.')
  const lines = tabs.map(
    ({ id, title, url, selected }) =>
      `${selected ? '*' : ' '} ${id}  ${title || 'Untitled'}  ${url || '(new tab)'}`,
  )
  return lines.join('\n') || '(no tabs)'
}

export async function switchTab(actor: Actor, { tab_id }: { tab_id: string }): Promise<string> {
  await beforeSelecting(actor.window)
  if (!(await uiRequest(actor.window, 'switch-tab', { id: tab_id }))) {
    throw new Error(`No tab with id ${tab_id}. Use list_tabs.`)
  }
  moveToTab(actor, tab_id)
  const page = selectedPage(actor)
  await sleep(400)
  return page ? `Selected tab: ${page.url}` : 'Selected an empty new tab.'
}

/** Needs nothing of the page, so it answers also while that hangs. */
export async function getConsoleLogs(actor: Actor, { limit }: { limit?: number }): Promise<string> {
  const lines = consoleLogs(selectedContents(actor))
    .slice(-limited(limit, 50, MAX_CONSOLE_LINES))
    .map(({ level, message, source }) => `[${level}] ${message}${source && `  (${source})`}`)
  return lines.join('\n') || 'No console messages since this page loaded.'
}

const historyLine = ({ lastVisit, visitCount, isBookmarked, title, url }: Place) =>
  [
    lastVisit ? `${day(lastVisit)} ${minute(lastVisit)}` : '?',
    `x${visitCount || 1}`,
    isBookmarked && '[bookmark]',
    title || 'Untitled',
    url,
  ]
    .filter(Boolean)
    .join('  ')

export async function searchHistory(
  _actor: Actor,
  { query = '', bookmarks_only, limit }: { query?: string; bookmarks_only?: boolean; limit?: number },
): Promise<string> {
  const options = {
    searchBookmarks: bookmarks_only,
    newestFirst: query === '',
    limit: limited(limit, 30, 200),
  }
  const found = await places.request('searchPlaces', { text: query, options })
  return found.map(historyLine).join('\n') || 'No matching history.'
}
