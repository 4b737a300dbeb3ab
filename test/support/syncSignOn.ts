import { randomBytes } from 'node:crypto'
import type { Reply, SyncRequest } from './syncServer.ts'

/** The maker's accounts, by which one also signs in to sync. */
export interface SignOn {
  isOffered: boolean
  /** The code with which every sign-in ends in place of a handoff. */
  failure: string | undefined
  /** What a code, which is good for one sign-in, stands for. */
  handoffs: Map<string, { email: string; deviceName: string; challenge: string }>
}

/** The accounts live on a site of their own. */
const PROVIDER = 'brimvale.localhost'

const redirect = (url: URL, headers = {}): Reply => ({
  status: 303,
  headers: { ...headers, location: url.href },
})

function at(base: URL, host: string, path: string, query: Record<string, string>): URL {
  const url = new URL(path, base)
  url.hostname = host
  url.search = new URLSearchParams(query).toString()
  return url
}

const form = (query: string): string => `<!doctype html><title>Brimvale</title>
  <h1>Brimvale</h1>
  <form method="post" action="/authorize${query.replaceAll('&', '&amp;')}">
    <input name="email" type="email" autofocus> <button>Continue</button>
  </form>
  <a id="cancel" href="/cancel${query.replaceAll('&', '&amp;')}">Cancel</a>`

/**
 * Start page, form, and back by way of both sites. A browser with the cookie of an earlier sign-in passes without the
 * form.
 */
export function answerSignOn(signOn: SignOn, { method, url, headers, body }: SyncRequest): Reply {
  const query = Object.fromEntries(url.searchParams)
  const { server = '', device_name = '', handoff_challenge = '' } = query
  const done = (answer: Record<string, string>) => at(url, server, '/auth/brimvale/done', answer)

  if (url.hostname !== PROVIDER) {
    if (url.pathname === '/auth/brimvale/start')
      return redirect(at(url, PROVIDER, '/authorize', { ...query, server: url.hostname }))
    if (url.pathname !== '/auth/brimvale/callback') return { status: 404, body: '<h1>Not found</h1>' }
    if (signOn.failure) return redirect(done({ error: signOn.failure }))
    const handoff = randomBytes(32).toString('base64url')
    const email = query.email ?? ''
    signOn.handoffs.set(handoff, { email, deviceName: device_name, challenge: handoff_challenge })
    return redirect(done({ handoff }))
  }

  if (url.pathname === '/cancel') return redirect(done({ error: 'cancelled' }))
  if (url.pathname !== '/authorize') return { status: 404, body: '<h1>Not found</h1>' }
  const known = headers.get('cookie')?.match(/brimvale=([^;]+)/)?.[1]
  const email =
    method === 'POST' ? new URLSearchParams(body).get('email') : known && decodeURIComponent(known)
  if (!email) return { status: 200, body: form(url.search) }
  const cookie = `brimvale=${encodeURIComponent(email)}; HttpOnly; Max-Age=3600`
  return redirect(at(url, server, '/auth/brimvale/callback', { ...query, email }), { 'set-cookie': cookie })
}
