import { withoutFragment, withoutLogin } from '../../ext/addresses.ts'
import type { PlaceFields } from '../../messages/places/places.ts'
import { tasks } from '../tabState/tabState.ts'
import { ipc } from '../util/ipc.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { urlParser } from '../util/urlParser.ts'
import type { webviews } from '../webviews/webviews.ts'
import { places } from './places.ts'

const MAX_URL_LENGTH = 5000
const MAX_TEXT_LENGTH = 300_000
/** Pages that are left at once stay out of the history, and a page's colour has time to arrive. */
const DELAY = 500
/** Some pages get their title only with their data. Later it may count what is new in them. */
const TITLE_COMES = 10_000
/** A page that changes its address with each letter or each turn of the wheel is remembered where it stays. */
const STAY = 5000

interface Address {
  url: string
  /** The user has cleared the visit, which must not come back when the page reports it. */
  isForgotten?: boolean
}

/** Where each tab's page is. The tab's record has the next address as soon as the user has typed it. */
const addresses = new Map<string, Address>()
/** What each tab's page has reported last, while its visit is not recorded yet. */
const waiting = new Map<string, { text: string }>()
/** The last visit of each tab, with the address that it has in the history. */
const recorded = new Map<string, { url: string; at: number }>()

function isRecordable(url: string): boolean {
  // What a page writes into a window of its own can't be opened again.
  const isOpenable = url !== '' && !url.startsWith('data:') && !url.startsWith('about:')
  if (!isOpenable || url.length > MAX_URL_LENGTH) return false
  if (!urlParser.isInternalURL(url)) return true
  // A viewer stands for the page that it shows. The page that tells of a failed load shows nothing of it.
  const source = urlParser.getSourceURL(url)
  return source !== url && source !== 'zuli://newtab' && !url.startsWith('zuli://app/pages/error/')
}

/** Under which the history knows a tab's page, whichever passage is marked and whatever viewer shows it. */
export const placeAddress = (url: string): string => urlParser.removeTextFragment(urlParser.getSourceURL(url))

const recordOf = (tabId: string) => tasks.getTaskContainingTab(tabId)?.tabs.get(tabId)

/** The first page of a new window can be there before its tab. */
const addressOf = (tabId: string) => addresses.get(tabId)?.url ?? recordOf(tabId)?.url ?? ''

/** Until the next page is there, the tab has its address already, and all else from the page before. */
export const isOnItsWay = (tabId: string): boolean => addressOf(tabId) !== (recordOf(tabId)?.url ?? '')

/** What a tab's page adds to the history as it stands now; nothing for a page that is not to be remembered. */
function visitOf(tabId: string, text?: string): ({ url: string } & PlaceFields) | undefined {
  const tab = recordOf(tabId)
  const url = addressOf(tabId)
  if (!tab || tab.private || !isRecordable(url) || addresses.get(tabId)?.isForgotten) return undefined
  return {
    url: placeAddress(url),
    title: tab.title,
    color: tab.backgroundColor,
    // The words of a results page belong to the pages that it lists.
    extractedText: text && searchEngine.getSearch(url) ? '' : text,
  }
}

const isAt = (tabId: string, url: string) =>
  withoutFragment(addressOf(tabId)) === withoutFragment(withoutLogin(url))

const pause = (duration: number) => new Promise(resolve => setTimeout(resolve, duration))

function recordVisit(tabId: string, pageData: { url: string } & PlaceFields): void {
  places.sendMessage({ action: 'updatePlace', pageData, flags: { isNewVisit: true } })
  recorded.set(tabId, { url: pageData.url, at: performance.now() })
}

async function receiveHistoryData(
  tabId: string,
  data: unknown,
  _frameId: number,
  url: string,
): Promise<void> {
  const text = (data as { extractedText?: unknown } | null)?.extractedText
  if (typeof text !== 'string' || !isAt(tabId, url)) return
  const known = waiting.get(tabId)
  if (known) {
    known.text = text
    return
  }
  const report = { text }
  waiting.set(tabId, report)
  await pause(DELAY)
  // A page that has changed its address meanwhile reports once more: that is the same visit.
  if (!isAt(tabId, url)) await pause(2 * DELAY)
  if (waiting.get(tabId) !== report) return
  waiting.delete(tabId)
  const pageData = visitOf(tabId, report.text.slice(0, MAX_TEXT_LENGTH))
  if (!pageData) return
  recordVisit(tabId, pageData)
}

async function takeLateTitle(tabId: string, title: string, isGiven: boolean): Promise<void> {
  const visit = recorded.get(tabId)
  if (!isGiven || !visit || performance.now() - visit.at > TITLE_COMES) return
  // A page may change its title just before it turns into the next one.
  await pause(2 * DELAY)
  const isThere = placeAddress(addressOf(tabId)) === visit.url
  if (!isThere || recorded.get(tabId) !== visit || recordOf(tabId)?.title !== title) return
  const pageData = { url: visit.url, title }
  places.sendMessage({ action: 'updatePlace', pageData, flags: { isLateTitle: true } })
}

/** After a login, for instance, an app replaces its address, and reports nothing. */
async function recordStay(tabId: string, address: Address): Promise<void> {
  await pause(STAY)
  const before = recorded.get(tabId)
  const pageData = visitOf(tabId)
  if (addresses.get(tabId) !== address || !before || !pageData || pageData.url === before.url) return
  recordVisit(tabId, pageData)
}

/** Puts the pages that tabs show into the history, as soon as they have reported their text or stay elsewhere. */
export const visitRecorder = {
  initialize({ bindEvent, bindIPC }: Pick<typeof webviews, 'bindEvent' | 'bindIPC'>): void {
    bindIPC('pageData', receiveHistoryData)
    bindEvent('did-navigate-in-page', (tabId, url, isMainFrame) => {
      if (!isMainFrame) return
      const address = { url: withoutLogin(url) }
      addresses.set(tabId, address)
      recordStay(tabId, address)
    })
    bindEvent('did-navigate', (tabId, url) => {
      addresses.set(tabId, { url: withoutLogin(url) })
      waiting.delete(tabId)
      recorded.delete(tabId)
    })
    bindEvent('page-title-updated', takeLateTitle)
    ipc.on('visitsForgotten', ({ url }) => {
      for (const address of addresses.values())
        if (url === undefined || placeAddress(address.url) === url) address.isForgotten = true
    })
    tasks.on('tab-destroyed', tabId => {
      addresses.delete(tabId)
      recorded.delete(tabId)
    })
  },
}
