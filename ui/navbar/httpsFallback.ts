import { urlParser } from '../util/urlParser.ts'
import { webviews } from '../webviews/webviews.ts'

/** How a site fails that speaks no HTTPS. */
const UNREACHABLE = {
  CONNECTION_CLOSED: -100,
  CONNECTION_RESET: -101,
  CONNECTION_REFUSED: -102,
  SSL_PROTOCOL_ERROR: -107,
  /** A proxy has got no answer there. */
  TUNNEL_CONNECTION_FAILED: -111,
  SSL_VERSION_OR_CIPHER_MISMATCH: -113,
  CONNECTION_TIMED_OUT: -118,
  EMPTY_RESPONSE: -324,
}
const FALLBACK_CODES: ReadonlySet<number> = new Set(Object.values(UNREACHABLE))

/** Not tried again by themselves: such a site may send its visitors on to HTTPS. */
const failedGuesses = new Set<string>()

const isCertificateError = (code: number) => code <= -200 && code >= -299

/**
 * Loads a site over HTTP after all when HTTPS was only a guess of ours and the site does not speak it. Tells whether it
 * does so with a load that has failed.
 */
export function fallBackToHttp(tabId: string, code: number, failedURL: string): boolean {
  const url = urlParser.normalize(failedURL)
  if (!urlParser.autoUpgraded.has(url) || !(isCertificateError(code) || FALLBACK_CODES.has(code)))
    return false
  urlParser.autoUpgraded.delete(url)
  failedGuesses.add(url)
  urlParser.httpOnlyHosts.add(urlParser.getDomain(failedURL))
  // Not by way of the typed text's rules, which would choose HTTPS again.
  webviews.call(tabId, 'showInstead', url.replace(/^https:/, 'http:'))
  return true
}

/** The user goes back to the address, or reloads it, and may have left while HTTP was being tried. */
export function tryAgain(url: string): void {
  if (failedGuesses.delete(url)) urlParser.autoUpgraded.add(url)
}
