import { getUrlHost } from '../../ext/blocklistEngine/hosts.ts'
import type { ElementType } from '../../ext/blocklistEngine/options.ts'
import { hasOlderForm, readFiltering } from '../../ext/settings/filtering.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { PageRequest, Verdict } from '../../platform/requests.ts'
import { neighbours } from '../neighbours.ts'
import { settings } from '../settings/settings.ts'
import { onQuit } from '../startup/quit.ts'
import { isListed, judge } from './judge.ts'
import { parsedFilterData } from './lists.ts'

const SAVE_INTERVAL = 60_000

const resourceTypeMap: Partial<Record<PageRequest['type'], ElementType>> = {
  Document: 'subdocument',
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  XHR: 'xmlhttprequest',
  Fetch: 'xmlhttprequest',
  EventSource: 'xmlhttprequest',
  Prefetch: 'other',
  Other: 'other',
}

let enabledFilteringOptions = readFiltering({ blockingLevel: 0 })
let unsavedBlockedRequests = 0
let stopFiltering: (() => void) | undefined

const hostOf = (url: string | undefined) => (url ? getUrlHost(url) : undefined)

function handleRequest(request: PageRequest): Verdict | undefined {
  const { pageUrl, type, isTopDocument } = platform.pages.initiatorOf(request)
  const judgement = judge(parsedFilterData, enabledFilteringOptions, {
    url: request.url,
    elementType: isTopDocument ? 'document' : resourceTypeMap[type],
    pageHost: hostOf(pageUrl),
  })
  if (judgement === 'listed') unsavedBlockedRequests++
  if (typeof judgement === 'string') return { action: 'block' }
  return judgement && { action: 'redirect', url: judgement.strippedUrl, isDocument: isTopDocument }
}

/** The filter lists' word on an address that a page opens in a new window; false refuses it. */
export function filterPopups(url: string, opener: PageView): boolean {
  if (neighbours.extensions?.filtersRequests(opener)) return true
  const request = { url, elementType: 'popup', pageHost: hostOf(opener.url) } as const
  if (!isListed(parsedFilterData, enabledFilteringOptions, request)) return true
  unsavedBlockedRequests++
  return false
}

function setFilteringSettings(stored: unknown): void {
  enabledFilteringOptions = readFiltering(stored)
  const { blockingLevel, contentTypes } = enabledFilteringOptions
  if (blockingLevel > 0 || contentTypes.length > 0) {
    stopFiltering ??= platform.requests.use('filter', handleRequest, ['*'])
  } else {
    stopFiltering?.()
    stopFiltering = undefined
  }
  platform.pages.forgetHeldFiles()
  if (hasOlderForm(stored)) settings.set('filtering', enabledFilteringOptions)
}

function saveCount(): void {
  if (unsavedBlockedRequests === 0) return
  const saved = settings.get('filteringBlockedCount')
  settings.set('filteringBlockedCount', (typeof saved === 'number' ? saved : 0) + unsavedBlockedRequests)
  unsavedBlockedRequests = 0
}

/** Keeps ads, trackers and their pop-ups from loading, and counts them. */
export function initialize(): void {
  settings.listen('filtering', setFilteringSettings)
  setInterval(saveCount, SAVE_INTERVAL).unref()
  onQuit(saveCount)
}
