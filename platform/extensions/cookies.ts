import type { Protocol } from 'devtools-protocol'
import type { PageHost } from '../pages/host.ts'
import type { PageView } from '../pages/pageView.ts'
import type { Session } from '../protocol/session.ts'

export interface Cookie {
  name: string
  value: string
  domain: string
  hostOnly: boolean
  path: string
  secure: boolean
  httpOnly: boolean
  session: boolean
  sameSite: string
  /** In seconds since 1970. */
  expirationDate?: number
}

export type NewCookie = { url: string } & Partial<Omit<Cookie, 'hostOnly' | 'session'>>

export interface CookieJar {
  /** All, or those that a request to this address would carry. */
  list(url?: string): Promise<Cookie[]>
  set(cookie: NewCookie): Promise<void>
  remove(url: string, name: string): Promise<void>
}

const SAME_SITE = { no_restriction: 'None', lax: 'Lax', strict: 'Strict' } as const

function fromEngine(cookie: Protocol.Network.Cookie): Cookie {
  const { name, value, domain, path, secure, httpOnly, session, expires } = cookie
  const sameSite =
    Object.entries(SAME_SITE).find(([, each]) => each === cookie.sameSite)?.[0] ?? 'unspecified'
  const hostOnly = !domain.startsWith('.')
  return {
    name,
    value,
    domain,
    hostOnly,
    path,
    secure,
    httpOnly,
    session,
    sameSite,
    ...(!session && { expirationDate: expires }),
  }
}

/** The cookies of a partition, which only one of its pages can reach. */
export function cookiesOf(pages: PageHost, partition: string): CookieJar {
  function inPage<Result>(work: (session: Session) => Promise<Result>): Promise<Result> {
    async function use(page: PageView): Promise<Result> {
      await page.whenReady()
      return work(page.live!.guest.session)
    }
    const open = pages.all().find(page => page.partition === partition && page.live)
    return open ? use(open) : pages.withHiddenPage(partition, use)
  }

  async function list(url?: string): Promise<Cookie[]> {
    const { cookies } = await inPage(session =>
      url ? session.send('Network.getCookies', { urls: [url] }) : session.send('Network.getAllCookies'),
    )
    return cookies.filter(({ partitionKey }) => !partitionKey).map(fromEngine)
  }

  return {
    list,
    async set({ name = '', value = '', domain, sameSite, expirationDate, ...rest }) {
      const cookie = {
        ...rest,
        name,
        value,
        // A cookie that names its domain is one for the hosts below it too.
        domain: domain && !/^[\d.]+$|^[^.]*$/.test(domain) ? domain.replace(/^\.?/, '.') : undefined,
        sameSite: SAME_SITE[sameSite as keyof typeof SAME_SITE],
        expires: expirationDate,
      }
      const { success } = await inPage(session => session.send('Network.setCookie', cookie))
      if (!success) throw new Error(`Failed to parse or set cookie named "${name}".`)
    },
    async remove(url, name) {
      for (const { domain, path } of (await list(url)).filter(cookie => cookie.name === name)) {
        await inPage(session => session.send('Network.deleteCookies', { name, domain, path }))
      }
    },
  }
}
