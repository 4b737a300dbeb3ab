import { STATUS_CODES } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { ABORTED } from '../../messages/tabs/pageEvents.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { isNumberMode, WATCHER_PAGE_SCRIPT, type Watcher } from '../../messages/watchers.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { ISOLATED_WORLD } from '../agent/tools/pageCall.ts'
import { followRequests } from '../page/openRequests.ts'
import { callInPage } from '../util/pageScript.ts'
import { windows } from '../windows/windows.ts'

const DESKTOP = { x: 0, y: 0, width: 1280, height: 800 }
const LOAD_LIMIT = 45_000
const READ_LIMIT = 15_000
const POLL = 50
const DRAW_TIME = 300
/** Below 1 for pages that are known to fill themselves sooner. */
const PACE = Number(process.env.CORVELLA_WATCH_PACE) || 1
/** For the page's scripts to fill it. */
const FIRST_WAIT = 2500 * PACE
const SECOND_WAIT = 4000 * PACE
/** Many a page is empty until its own request has been answered. */
const ANSWER_LIMIT = 10_000

/** What comes with these is the server's excuse, not the page: any text would seem to have disappeared. */
const isExcuse = (status: number) => status >= 400 && status !== 404 && status !== 410

type Watched = Pick<
  Watcher,
  'url' | 'selector' | 'row' | 'width' | 'mode' | 'isDirect' | 'hasFailures' | 'lastValue'
>

export interface PageReading extends Pick<Watcher, 'isDirect' | 'hasFailures'> {
  text: string
}

const STATUS = `performance.getEntriesByType('navigation')[0]?.responseStatus`
const SIGN_IN_ADDRESS = /\b(?:log-?in|sign-?in|sso|auth)\b/i
const ASKS_FOR_LOGIN = `[...document.querySelectorAll('input[type="password"], input[autocomplete~="username"]')]
  .some(field => field.checkVisibility())`

const asksForLogin = async (page: PageView) =>
  SIGN_IN_ADDRESS.test(page.url) ||
  (await withinLimit(page.executeJavaScriptInIsolatedWorld(ISOLATED_WORLD, ASKS_FOR_LOGIN), READ_LIMIT)) ===
    true

function placeOf(address: string): string {
  const { host, pathname } = new URL(address)
  return host.replace(/^www\./, '') + pathname.replace(/\/*$/, '')
}

/**
 * Whether a page is at its own address. Once a login has ended, or a shop no longer has a thing, that leads to another one,
 * with which any text would disappear. But the address of the latest release has always led on.
 */
async function arrivesDirectly(page: PageView, { url, isDirect }: Watched): Promise<boolean> {
  if (placeOf(page.url) === placeOf(url)) return true
  if (await asksForLogin(page)) throw new Error('The site wants you to sign in again.')
  if (isDirect) throw new Error(`The site leads to ${page.url} instead.`)
  return false
}

/** Follows all loads of a page. The result waits for the present one, and fails when that has brought no page. */
function followLoads(page: PageView, isOtherPage: (status: number) => boolean): () => Promise<void> {
  let hasArrived = false
  let failure: string | undefined
  page.on('did-navigate', () => {
    hasArrived = true
    failure = undefined
  })
  page.on('did-fail-load', (code, description, _url, isMainFrame) => {
    // What ends a load that has failed already says nothing new.
    if (isMainFrame && !(code === ABORTED && (hasArrived || failure))) failure = description
  })
  page.on('render-process-gone', () => {
    failure = 'The page crashed.'
  })
  const deadline = Date.now() + LOAD_LIMIT
  return async () => {
    while (page.isLoading() || !(hasArrived || failure)) {
      if (!page.live) throw new Error('The browser was interrupted.')
      if (Date.now() > deadline) throw new Error('The page took too long to load.')
      await sleep(POLL)
    }
    const hasNoPage = failure === 'ERR_HTTP_RESPONSE_CODE_FAILURE'
    if (failure && !hasNoPage) throw new Error(failure)
    // On a busy computer the page's arrival is told without it.
    const status = Number(
      await withinLimit(page.executeJavaScriptInIsolatedWorld(ISOLATED_WORLD, STATUS), READ_LIMIT),
    )
    if (hasNoPage || isOtherPage(status))
      throw new Error(`The server answered ${status} ${STATUS_CODES[status] ?? ''}`.trim())
  }
}

/** Which texts are to be doubted. */
export interface Doubts {
  /** Read again, once the page has had more time. */
  isNews(text: string): boolean
  /** Not believed of a page whose own requests have failed. */
  isExcusable(text: string): boolean
}

async function readPage(page: PageView, watched: Watched, doubts: Doubts): Promise<PageReading> {
  const { url, selector, row, mode, lastValue } = watched
  const part = { selector, row, mode, wasRead: Boolean(lastValue) }
  const readPart = callInPage('watchers', `${WATCHER_PAGE_SCRIPT}.read`, [part])
  page.inspector.tellRequests(true)
  await page.whenReady()
  // On another page, any number would be taken for the price, and what stands in the part's place for the part.
  const isOfThisPage = isNumberMode(mode) || Boolean(selector)
  const loaded = followLoads(page, status => isExcuse(status) || (isOfThisPage && status >= 400))
  const requests = followRequests(page)
  page.load(url)
  await loaded()
  const deadline = Date.now() + ANSWER_LIMIT
  for (const pause of [FIRST_WAIT, SECOND_WAIT]) {
    await sleep(pause)
    while (requests.any() && Date.now() < deadline) await sleep(DRAW_TIME)
    // It may have sent itself elsewhere meanwhile.
    await loaded()
    const isDirect = await arrivesDirectly(page, watched)
    const reading = page.executeJavaScriptInIsolatedWorld(ISOLATED_WORLD, readPart)
    const text = await withinLimit(reading, READ_LIMIT)
    if (text === undefined) throw new Error('The page did not answer.')
    const isBlank = text === '' && !selector
    const isLast = pause === SECOND_WAIT
    const failure = requests.failure()
    // What fails at each visit is not what brings the text.
    if (failure && isLast && !watched.hasFailures && doubts.isExcusable(String(text)))
      throw new Error(`The site could not load the page's data: ${failure}`)
    if (text !== null && !isBlank && (isLast || !doubts.isNews(String(text))))
      return { text: String(text), isDirect, hasFailures: Boolean(failure) }
  }
  throw new Error(
    selector
      ? 'The watched part of the page was not found. The page may have changed: pick the part again.'
      : 'The page stayed empty.',
  )
}

/** The text of a page, or of a part of it, as the signed-in user would see it. Fails with what the problem is. */
export async function loadHidden(watched: Watched, doubts: Doubts): Promise<PageReading> {
  const open = windows.byLastUse()
  const window = open.find(({ state }) => state !== 'minimized') ?? open[0]
  if (!window) throw new Error('No window is open.')
  const page = platform.pages.create({
    partition: TAB_PARTITION,
    window,
    bounds: { ...DESKTOP, width: (watched.selector && watched.width) || DESKTOP.width },
    isUnattended: true,
  })
  const refuseClosed = () => {
    if (window.isClosing || window.isClosed) throw new Error('The window was closed during the check.')
  }
  // Whatever a page says or fails with as its window goes is not about the site.
  return readPage(page, watched, doubts)
    .finally(refuseClosed)
    .finally(() => page.close())
}
