import {
  type CookieDescription,
  type CookieSite,
  type CookieSites,
  MAX_CANDIDATES,
  originOf,
} from '../../messages/sites/siteData.ts'
import { swallow } from '../../platform/debug.ts'
import type { Cookie, PartitionData } from '../../platform/pages/partitionData.ts'
import { isOwnSite, originsForHosts } from './siteNames.ts'
import { siteAt, siteOf } from './siteOf.ts'

export { siteAt, siteOf }

const MAX_MEASURE = 400
const MEASURED_AT_ONCE = 4
const MAX_COOKIES = 1000

type Data = Pick<PartitionData, keyof PartitionData>

const cleanCandidates = (candidates: unknown[]): string[] =>
  candidates
    .slice(0, MAX_CANDIDATES)
    .map(originOf)
    .filter(origin => origin !== null)

export const cookiesOf = async (data: Data, site: string): Promise<Cookie[]> =>
  (await data.cookies()).filter(({ domain }) => siteOf(domain) === site)

export const describeCookies = async (data: Data, site: string): Promise<CookieDescription[]> =>
  (await cookiesOf(data, site)).slice(0, MAX_COOKIES).map(cookie => ({
    name: cookie.name.slice(0, 256),
    domain: cookie.domain.slice(0, 256),
    path: (cookie.path || '/').slice(0, 512),
    expires: cookie.session || !Number.isFinite(cookie.expires) ? null : Math.round(cookie.expires * 1000),
    secure: cookie.secure,
    httpOnly: cookie.httpOnly,
    sameSite: cookie.sameSite ?? '',
  }))

/** The bytes of those origins that could be measured. */
async function measure(data: Data, origins: string[]): Promise<Map<string, number>> {
  const sizes = new Map<string, number>()
  const waiting = origins.slice(0, MAX_MEASURE).values()
  async function work(): Promise<void> {
    for (const origin of waiting) {
      const usage = await data.usage(origin).catch(swallow)
      if (usage !== undefined) sizes.set(origin, Math.max(0, Math.round(usage)))
    }
  }
  await Promise.all(Array.from({ length: MEASURED_AT_ONCE }, work))
  return sizes
}

/** Every site that has a cookie, and those of the candidates that have stored something. */
export async function listSites(data: Data, candidates: unknown[]): Promise<CookieSites> {
  const groups = new Map<string, { cookies: number; origins: Set<string> }>()
  function add(site: string, cookies: number, origins: string[]): void {
    const group = groups.get(site) ?? { cookies: 0, origins: new Set() }
    if (site) groups.set(site, group)
    group.cookies += cookies
    for (const origin of origins) group.origins.add(origin)
  }
  for (const { domain } of await data.cookies()) add(siteOf(domain), 1, originsForHosts([domain]))
  for (const origin of cleanCandidates(candidates)) add(siteAt(origin), 0, [origin])

  const all = [...groups.values()].flatMap(({ origins }) => [...origins])
  const sizes = await measure(data, all)
  const sites = [...groups].map(([site, { cookies, origins }]): CookieSite => {
    const measured = [...origins].flatMap(origin => sizes.get(origin) ?? [])
    const bytes = measured.length > 0 ? measured.reduce((sum, size) => sum + size) : null
    return { site, cookies, bytes, origins: [...origins].sort() }
  })
  return {
    sites: sites
      .filter(({ cookies, bytes }) => cookies || bytes)
      .sort((a, b) => a.site.localeCompare(b.site)),
    storageMeasured: sizes.size > 0 || all.length === 0,
  }
}

/** Gives the number of cookies removed. The engine lists no origins, so the likely ones are cleared. */
export async function deleteSite(data: Data, site: string, extraOrigins: unknown[]): Promise<number> {
  const hosts = (await cookiesOf(data, site)).map(({ domain }) => domain)
  const removed = await data.removeCookies(({ domain }) => siteOf(domain) === site)
  const origins = new Set([
    ...originsForHosts([...hosts, site, ...(isOwnSite(site) ? [] : [`www.${site}`])]),
    ...cleanCandidates(extraOrigins).filter(origin => siteAt(origin) === site),
  ])
  await data.clearStorage([...origins])
  return removed
}

/** Gives the number of cookies removed. Extensions keep their data in another partition. */
export async function clearSiteData(data: Data): Promise<number> {
  const before = (await data.cookies()).length
  await data.clearAllSites()
  return Math.max(0, before - (await data.cookies()).length)
}
