import { withoutLogin } from '../../ext/addresses.ts'
import { errorPageFor } from '../../ext/netErrors/errorPage.ts'
import { ABORTED } from '../../messages/tabs/pageEvents.ts'
import { saveAddress } from '../downloads/saveAddress.ts'
import { swallow } from '../util/debug.ts'
import { urlParser } from '../util/urlParser.ts'
import { tabRecord, updateTab, webviews } from '../webviews/webviews.ts'

const CAPTURE_INTERVAL = 15_000
/** A page is not always painted when it says that it has loaded. */
const PAINT_DELAY = 250
const SECURE = ['https://', 'about:', 'chrome:', 'file://', 'zuli://']

/** Tabs whose last load brought no page. The engine may tell of that before the load has ended. */
const abortedTabs = new Set<string>()

/** Who signed in by the address is for no other eyes: it is shown, copied and kept without. */
function setAddress(tabId: string, address: string): void {
  const url = withoutLogin(address)
  const secure = url === '' || SECURE.some(start => url.startsWith(start))
  updateTab(tabId, { url, secure })
}

/**
 * A download, or a load that the user stopped, leaves the page that was there: the tab has its address again, unless
 * the next load has begun.
 */
async function takeAddressBack(tabId: string, failed?: string): Promise<void> {
  const asked = tabRecord(tabId)?.url
  // Its opener may have written into a new window.
  if (asked === 'about:blank') return
  // After a redirect the load ends under another address than the tab's, as does one that the next has overtaken.
  if (asked !== failed && (await webviews.callAsync(tabId, 'isLoading'))) return
  const history = await webviews.getNavigationHistory(tabId)
  if (!history || tabRecord(tabId)?.url !== asked) return
  setAddress(tabId, history.entries[history.activeIndex]?.url ?? '')
}

/** Keeps the tabs' records true to what their pages show, and puts the error page where a page failed. */
export const pageUpdates = {
  initialize(): void {
    // Until the next page is there the old one takes the user's input, and must not wear the new address.
    webviews.bindEvent('did-start-navigation', (tabId, url, isInPlace, isMainFrame) => {
      if (isMainFrame && isInPlace) setAddress(tabId, url)
    })
    webviews.bindEvent('did-navigate', (tabId, url) => {
      abortedTabs.delete(tabId)
      setAddress(tabId, url)
      urlParser.learnScheme(url)
    })
    webviews.bindEvent('https-missing', (tabId, url) => {
      const address = tabRecord(tabId)?.url ?? ''
      // The end of the try over HTTPS is not that of the load.
      if (urlParser.normalize(address) === url) setAddress(tabId, address.replace(/^https:/, 'http:'))
    })
    webviews.bindEvent('did-stop-loading', tabId => {
      if (abortedTabs.delete(tabId)) takeAddressBack(tabId).catch(swallow)
    })
    webviews.bindEvent('did-finish-load', tabId => {
      if (tabId === webviews.selectedId) setTimeout(webviews.captureCurrentTab, PAINT_DELAY)
    })
    webviews.bindEvent('page-title-updated', (tabId, title, isGiven) => {
      // A page of the browser's own gets its title from its script, a moment later.
      if (isGiven || !urlParser.isInternalURL(tabRecord(tabId)?.url ?? '')) updateTab(tabId, { title })
    })
    webviews.bindEvent('did-fail-load', (tabId, code, _description, url, isMainFrame) => {
      if (!isMainFrame || code === 0) return
      if (code === ABORTED) {
        abortedTabs.add(tabId)
        takeAddressBack(tabId, url).catch(swallow)
      } else if (url) {
        abortedTabs.delete(tabId)
        webviews.call(tabId, 'showInstead', errorPageFor(code, url))
      }
    })
    webviews.bindEvent('render-process-gone', (tabId, { reason }) => {
      const isInUse = tabId === webviews.selectedId && !webviews.typingField()
      if (isInUse && reason !== 'clean-exit') webviews.focus()
    })

    webviews.bindIPC('scroll-position-change', (tabId, position) => {
      if (Number.isSafeInteger(position)) updateTab(tabId, { scrollPosition: position as number })
    })
    webviews.bindIPC('downloadFile', (tabId, url) => {
      // The PDF viewer also asks by itself, for a damaged file.
      if (typeof url === 'string') saveAddress(tabId, url, { staysOnHost: true })
    })

    setInterval(webviews.captureCurrentTab, CAPTURE_INTERVAL)
  },
}
