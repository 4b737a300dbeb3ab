import { swallow } from '../../../platform/debug.ts'
import { matches } from '../../../platform/extensions/shared/matchPatterns.ts'
import type { HeaderList, PageRequest, ResponseStep, Verdict } from '../../../platform/requests.ts'
import { hasHostPermission } from '../api/access.ts'
import type { Extension } from '../extension.ts'
import { cookieJar } from '../services.ts'
import { listOf, SEND } from './request.ts'

/** The engine keeps other cookies for extensions than for tabs: to its sites an extension would be signed out. */
async function withTabCookies({ url, headers }: PageRequest): Promise<HeaderList | undefined> {
  const cookies = (await cookieJar.list(url).catch(swallow)) ?? []
  if (cookies.length === 0) return undefined
  const value = cookies.map(({ name, value }) => (name ? `${name}=${value}` : value)).join('; ')
  return [...listOf(headers).filter(({ name }) => !/^cookie$/i.test(name)), { name: 'Cookie', value }]
}

const openTo = (ext: Extension) => ({
  'Access-Control-Allow-Origin': ext.url.slice(0, -1),
  'Access-Control-Allow-Credentials': 'true',
})

const openAnswer =
  (ext: Extension): ResponseStep =>
  async response => {
    if ('error' in response) return undefined
    const own = response.headers.filter(({ name }) => !/^access-control-/i.test(name))
    const added = { ...openTo(ext), 'Access-Control-Expose-Headers': own.map(({ name }) => name).join() }
    return { action: 'headers', headers: [...own, ...listOf(added)] }
  }

/** A request of an extension's worker or page. Neither our filter nor other extensions judge it. */
export async function judgeOwnRequest(ext: Extension | undefined, request: PageRequest): Promise<Verdict> {
  if (!ext || !hasHostPermission(ext, request.url)) return SEND
  // The engine knows of no host that was granted after the load, and asks it whether the extension may read.
  const isGranted = matches([...ext.granted.origins], request.url)
  const { 'Access-Control-Request-Method': method, 'Access-Control-Request-Headers': names = '' } =
    request.headers
  if (isGranted && request.method === 'OPTIONS' && method) {
    const allowed = { 'Access-Control-Allow-Methods': method, 'Access-Control-Allow-Headers': names }
    return { action: 'answer', status: 200, headers: { ...openTo(ext), ...allowed }, body: Buffer.alloc(0) }
  }
  return {
    action: 'send',
    headers: await withTabCookies(request),
    onResponse: isGranted ? openAnswer(ext) : undefined,
  }
}
