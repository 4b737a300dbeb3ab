import { swallow } from '../../../platform/debug.ts'
import type { Cookie, NewCookie } from '../../../platform/extensions/cookies.ts'
import { asRecord } from '../../util/json.ts'
import { CrxError, type Extension, extensions } from '../extension.ts'
import { cookieJar } from '../services.ts'
import { hasHostPermission, hasPermission, require_ } from './access.ts'
import { inNamespace, pick } from './caller.ts'
import { emitEach } from './events.ts'
import { tabs } from './tabList.ts'

const STORE_ID = '0'
const CHANGED = 'cookies.onChanged'
const LOOK_EVERY = 5000
const SETTABLE = [
  'url',
  'name',
  'value',
  'domain',
  'path',
  'secure',
  'httpOnly',
  'expirationDate',
  'sameSite',
]

const bare = (domain: string) => domain.replace(/^\./, '')
const addressOf = ({ secure, domain, path }: Cookie) =>
  `${secure ? 'https' : 'http'}://${bare(domain)}${path}`
const inStore = (cookie: Cookie) => ({ ...cookie, storeId: STORE_ID })

function requireCookieAccess(ext: Extension, url: unknown): string {
  require_(ext, 'cookies')
  if (!hasHostPermission(ext, String(url)))
    throw new CrxError(`No host permissions for cookies at URL: "${url}".`)
  return String(url)
}

async function find(url: string, name: unknown) {
  const named = (await cookieJar.list(url)).filter(cookie => cookie.name === (name ?? ''))
  const [first] = named.sort((a, b) => b.path.length - a.path.length)
  return first ? inStore(first) : null
}

let known: Map<string, Cookie> | undefined
let looking: Promise<void> = Promise.resolve()
let timer: NodeJS.Timeout | undefined

function tellChanged(cookie: Cookie, removed: boolean, cause: string): void {
  const mayHear = (ext: Extension) =>
    hasPermission(ext, 'cookies') && hasHostPermission(ext, addressOf(cookie))
  emitEach(CHANGED, ext => mayHear(ext) && [{ removed, cookie: inStore(cookie), cause }])
}

async function compare(): Promise<void> {
  const before = known
  const now = new Map(
    (await cookieJar.list()).map(cookie => [`${cookie.domain} ${cookie.path} ${cookie.name}`, cookie]),
  )
  known = now
  if (!before) return
  const differs = (a: Cookie, b: Cookie | undefined) => JSON.stringify(a) !== JSON.stringify(b)
  for (const [key, cookie] of before) {
    const isExpired = (cookie.expirationDate ?? Number.POSITIVE_INFINITY) * 1000 < Date.now()
    if (differs(cookie, now.get(key)))
      tellChanged(cookie, true, now.has(key) ? 'overwrite' : isExpired ? 'expired' : 'explicit')
  }
  for (const [key, cookie] of now)
    if (differs(cookie, before.get(key))) tellChanged(cookie, false, 'explicit')
}

/** The engine gives no notice of changes. While an extension listens, the list is compared now and then. */
export function lookForCookieChanges(): Promise<void> {
  clearTimeout(timer)
  if (![...extensions.values()].some(ext => ext.listening.has(CHANGED) && hasPermission(ext, 'cookies'))) {
    known = undefined
    return looking
  }
  timer = setTimeout(lookForCookieChanges, LOOK_EVERY).unref()
  looking = looking.then(compare).catch(swallow)
  return looking
}

export const cookieMethods = inNamespace('cookies', {
  get: ({ ext }, details) => find(requireCookieAccess(ext, asRecord(details).url), asRecord(details).name),
  async getAll({ ext }, filter) {
    require_(ext, 'cookies')
    const { url, domain } = asRecord(filter)
    const exact = Object.entries(pick(asRecord(filter), ['name', 'path', 'secure', 'session']))
    return (await cookieJar.list(url == null ? undefined : String(url)))
      .filter(cookie =>
        exact.every(([name, value]) => value === null || cookie[name as keyof Cookie] === value),
      )
      .filter(cookie => domain == null || `.${bare(cookie.domain)}`.endsWith(`.${bare(String(domain))}`))
      .filter(cookie => hasHostPermission(ext, addressOf(cookie)))
      .map(inStore)
  },
  async set({ ext }, details) {
    const cookie = pick(asRecord(details), SETTABLE) as NewCookie
    const url = requireCookieAccess(ext, cookie.url)
    // The engine would take any domain, whatever the address.
    if (cookie.domain && !`.${new URL(url).hostname}`.endsWith(`.${bare(String(cookie.domain))}`)) {
      throw new CrxError(`Failed to parse or set cookie named "${cookie.name ?? ''}".`)
    }
    await looking
    await cookieJar.set(cookie)
    await lookForCookieChanges()
    return find(url, cookie.name)
  },
  async remove({ ext }, details) {
    const { url, name } = asRecord(details)
    await cookieJar.remove(requireCookieAccess(ext, url), String(name))
    await lookForCookieChanges()
    return { url, name, storeId: STORE_ID }
  },
  getAllCookieStores: () => [{ id: STORE_ID, tabIds: [...tabs.keys()] }],
})
