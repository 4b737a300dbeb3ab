import { evaluate } from '../protocol/evaluate.ts'
import { LoadError } from '../services/resourceLoader.ts'
import { withinLimit } from '../timeLimit.ts'
import type { Guest } from './guest.ts'
import { navigate } from './history.ts'

export interface SiteRequest {
  method?: string
  headers?: Record<string, string>
  body?: string
}

export interface SiteAnswer {
  status: number
  text: string
}

/**
 * Asks one origin with the cookies, proxy and certificates of a partition, past all caches. It follows no redirect to
 * another origin. Every status is an answer; without one it fails with a `LoadError`.
 */
export type SiteClient = (path: string, request?: SiteRequest) => Promise<SiteAnswer>

const LIMIT = 30_000
const EMPTY_PAGE = '/.corvella-empty-page'

/** Puts a guest on an empty page of the origin, which is answered here and never sent: from there all is same-origin. */
async function enterOrigin(guest: Guest, origin: string): Promise<boolean> {
  const { session } = guest
  const url = origin + EMPTY_PAGE
  // Without an icon of its own the engine would ask the site for one.
  const body = btoa('<link rel="icon" href="data:,">')
  session.on('Fetch.requestPaused', ({ requestId }) => {
    const responseHeaders = [{ name: 'Content-Type', value: 'text/html' }]
    session.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body })
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: url, resourceType: 'Document' }] })
  const arrived = new Promise<boolean>(resolve => {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.url === url || frame.unreachableUrl) resolve(frame.url === url)
    })
    session.onEnd(() => resolve(false))
  })
  await navigate(guest, url)
  return withinLimit(arrived, LIMIT, false)
}

export async function openSiteClient(guest: Guest, origin: string): Promise<SiteClient> {
  if (!(await enterOrigin(guest, origin))) throw new LoadError('network')
  return async (path, request = {}) => {
    const options = JSON.stringify({ ...request, mode: 'same-origin', cache: 'no-store' })
    const expression = `fetch(${JSON.stringify(origin + path)}, { ...${options}, signal: AbortSignal.timeout(${LIMIT}) })
      .then(async answer => ({ status: answer.status, text: await answer.text() }))
      .catch(error => (error.name === 'TimeoutError' ? 'time' : 'network'))`
    const answer = (await evaluate(guest.session, { expression }, 2 * LIMIT)) as
      | SiteAnswer
      | 'time'
      | 'network'
    if (typeof answer === 'string') throw new LoadError(answer)
    return answer
  }
}
