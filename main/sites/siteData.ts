import { isRecord } from '../../messages/define.ts'
import { DEFAULTS, KEYS } from '../../messages/sites/permissions.ts'
import { type Cleared, type ClearOptions, originOf, RANGES, startOf } from '../../messages/sites/siteData.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { platform } from '../../platform/index.ts'
import type { PartitionData } from '../../platform/pages/partitionData.ts'
import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { getView } from '../tabs/viewManager.ts'
import { answerAll, refuse } from '../util/answers.ts'
import { clearDecisionsSince, decisions } from './permissions.ts'
import { validSite } from './siteNames.ts'

const NO_PAGE = refuse('This tab has no page loaded.')

/** It brings the list of public suffixes with it. */
const storedData = () => import('./storedData.ts')

const inNormalTabs = <Result>(work: (data: PartitionData) => Promise<Result>) =>
  platform.pages.withHiddenPage(TAB_PARTITION, page => work(page.partitionData))

async function describeTab(tabId: string) {
  const page = getView(tabId)
  if (!page) return NO_PAGE
  const origin = originOf(page.url)
  const { isPrivate } = page
  if (!origin) return { ok: true as const, origin: null, private: isPrivate }
  const { siteOf, cookiesOf } = await storedData()
  const host = new URL(origin).hostname
  const site = siteOf(host)
  return {
    ok: true as const,
    origin,
    host,
    site,
    secure: origin.startsWith('https:'),
    private: isPrivate,
    cookies: (await cookiesOf(page.partitionData, site).catch(() => [])).length,
    perms: isPrivate ? null : decisions.of(origin),
    keys: KEYS,
    defaults: DEFAULTS,
  }
}

async function clearForTab(tabId: string) {
  const page = getView(tabId)
  if (!page) return NO_PAGE
  const origin = originOf(page.url)
  if (!origin) return refuse('This page has no site data.')
  const { siteAt, deleteSite } = await storedData()
  const site = siteAt(origin)
  const cookies = await deleteSite(page.partitionData, site, [origin])
  return { ok: true as const, site, cookies, private: page.isPrivate }
}

async function clearBrowsingData(options: ClearOptions) {
  if (!isRecord(options)) return refuse('bad options')
  const { range, cookies, cache, permissions } = options
  if (!Object.hasOwn(RANGES, range)) return refuse('bad range')
  const cleared: Cleared = { range, since: startOf(range) }
  // The engine keeps no times for storage and service workers, so these two know no range.
  if (cookies === true) {
    cleared.cookies = { removed: await inNormalTabs((await storedData()).clearSiteData), allTime: true }
  }
  if (cache === true) {
    await inNormalTabs(data => data.clearAllCaches())
    cleared.cache = { cleared: true, allTime: true }
  }
  if (permissions === true) {
    cleared.permissions = { removed: clearDecisionsSince(cleared.since) }
    // Nobody knows when a zoom was chosen.
    if (range === 'all') neighbours.corvSiteZoom?.forgetAll()
  }
  return { ok: true as const, ...cleared }
}

async function emptyCacheAndReload(tabId: string) {
  if (typeof tabId !== 'string' || tabId === '' || tabId.length > 64) return refuse('bad tab')
  const page = getView(tabId)
  if (!page) return NO_PAGE
  const origin = originOf(page.url)
  try {
    if (origin) await page.partitionData.clearCache()
  } catch (error) {
    const { message } = error as Error
    console.warn('[parity]', message)
    return refuse(`Could not clear the cache: ${message || 'unknown error'}`)
  }
  if (!page.isDestroyed) await page.reloadIgnoringCache()
  return { ok: true as const, origin, cleared: origin !== null }
}

/** Lists and deletes what sites keep. The interface has its own storage elsewhere. */
export function initialize(): void {
  handle('clearStorageData', () => inNormalTabs(data => data.clear()))
  answerAll('siteData', {
    'site:info': describeTab,
    'site:clearForTab': clearForTab,
    'site:clearBrowsingData': clearBrowsingData,
    'parity:emptyCacheAndReload': emptyCacheAndReload,
    async 'site:cookieSites'(candidates = []) {
      if (!Array.isArray(candidates)) return refuse('bad list')
      const { listSites } = await storedData()
      return { ok: true, ...(await inNormalTabs(data => listSites(data, candidates))) }
    },
    async 'site:cookieDetails'(site) {
      if (!validSite(site)) return refuse('bad site')
      const { describeCookies } = await storedData()
      return { ok: true, site, cookies: await inNormalTabs(data => describeCookies(data, site)) }
    },
    async 'site:deleteSite'({ site, origins = [] }) {
      if (!validSite(site)) return refuse('bad site')
      if (!Array.isArray(origins)) return refuse('bad list')
      const { deleteSite } = await storedData()
      return { ok: true, site, cookies: await inNormalTabs(data => deleteSite(data, site, origins)) }
    },
    async 'site:deleteAllSites'() {
      return { ok: true, cookies: await inNormalTabs((await storedData()).clearSiteData) }
    },
  })
}
