import type { RequestPipeline } from '../../platform/requests.ts'
import type { settings } from './settings.ts'

const GOOGLE_SIGN_IN = 'accounts.google.com'

const FIREFOX_91 = Date.UTC(2021, 7, 10)
/** 4.1 weeks */
const RELEASE_PERIOD = 2_479_680_000

const FIREFOX_SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'Windows NT 10.0; WOW64',
  darwin: 'Macintosh; Intel Mac OS X 10.15',
}

/**
 * The user's own user agent for all pages, fixed at the start of the engine. Without one the engine sends its usual
 * one, which names neither this program nor its exact version.
 */
export function chosenUserAgent({ get }: Pick<typeof settings, 'get'>): string | undefined {
  const chosen = get('customUserAgent')
  return typeof chosen === 'string' && chosen ? chosen : undefined
}

export function getFirefoxUA(now = Date.now(), platform = process.platform): string {
  const version = 91 + Math.floor((now - FIREFOX_91) / RELEASE_PERIOD)
  const system = FIREFOX_SYSTEMS[platform] ?? 'X11; Ubuntu; Linux x86_64'
  return `Mozilla/5.0 (${system}; rv:${version}.0) Gecko/20100101 Firefox/${version}.0`
}

/** Google's sign-in turns away browsers that it does not know. Not for a user agent that the user chose. */
export function enableGoogleUASwitcher(requests: Pick<RequestPipeline, 'use'>): void {
  requests.use(
    'userAgent',
    ({ url }) => {
      // Nearly no address holds the name, and parsing each one would cost every request.
      if (!url.includes(GOOGLE_SIGN_IN) || new URL(url).hostname !== GOOGLE_SIGN_IN) return undefined
      return { action: 'headers', headers: { 'User-Agent': getFirefoxUA() } }
    },
    [`https://${GOOGLE_SIGN_IN}/*`],
  )
}
