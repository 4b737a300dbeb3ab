import { ipc } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'
import { failedUpgrades } from '../webviews/errorPage.ts'
import { webviews } from '../webviews/webviews.ts'

/** How a site fails that speaks no HTTPS. */
const UNREACHABLE = {
  CONNECTION_CLOSED: -100,
  CONNECTION_RESET: -101,
  CONNECTION_REFUSED: -102,
  SSL_PROTOCOL_ERROR: -107,
  SSL_VERSION_OR_CIPHER_MISMATCH: -113,
  CONNECTION_TIMED_OUT: -118,
  EMPTY_RESPONSE: -324,
}
const FALLBACK_CODES: ReadonlySet<number> = new Set(Object.values(UNREACHABLE))

const isCertificateError = (code: number) => code <= -200 && code >= -299

/** Whether a load that has failed is tried again over HTTP. */
export const fallsBack = (code: number, failedURL: string): boolean =>
  urlParser.autoUpgraded.has(urlParser.normalize(failedURL)) &&
  (isCertificateError(code) || FALLBACK_CODES.has(code))

/** Loads a site over HTTP after all when HTTPS was only a guess of ours and the site does not speak it. */
export const httpsFallback = {
  initialize(): void {
    webviews.bindEvent('did-fail-load', (tabId, code, _description, failedURL, isMainFrame) => {
      if (!isMainFrame || !fallsBack(code, failedURL)) return
      const url = urlParser.normalize(failedURL)
      urlParser.autoUpgraded.delete(url)
      failedUpgrades.add(url)
      urlParser.httpOnlyHosts.add(urlParser.getDomain(failedURL))
      // Not by way of the typed text's rules, which would choose HTTPS again.
      ipc.send('loadURLInView', { id: tabId, url: url.replace(/^https:/, 'http:') })
    })
    webviews.bindEvent('did-navigate', (_, url) => failedUpgrades.delete(urlParser.normalize(url)))
  },
}
