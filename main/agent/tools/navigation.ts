import { documentOfViewer, READER } from '../../../ext/viewers/addresses.ts'
import { ABORTED, type PageEvents } from '../../../messages/tabs/pageEvents.ts'
import { withoutFragment } from '../../../platform/addresses.ts'
import { swallow } from '../../../platform/debug.ts'
import { namesReservedHost } from '../../../platform/internalPages.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { getView } from '../../tabs/viewManager.ts'
import { type Actor, emit } from '../sessions.ts'
import { uiRequest } from '../uiRequest.ts'
import { PageCall } from './pageCall.ts'
import { beforeLeaving, beforeSelecting, moveToTab, NO_TAB, workingTabId } from './selectedTab.ts'

const LOAD_LIMIT = 20_000
const POLL = 10
/** After a failure the window may try the address again without HTTPS. */
const SECOND_TRY = 500

const isWeb = (url: string) => /^https?:/.test(url)

/** An article can open in reader view at once, in place of its own page. */
const showsWeb = (url: string) => isWeb(documentOfViewer(url)?.href ?? url)

/** The browser's own pages and local files have https addresses too, inside the engine. */
function webAddress(text: string): string {
  if (!URL.canParse(text)) throw new Error(`Not a valid URL: ${text}`)
  const { href } = new URL(text)
  if (!isWeb(href) || namesReservedHost(href)) throw new Error('Only http and https URLs are allowed')
  return href
}

/** The reader has loaded before its article, which gives it text and title. */
const awaitsArticle = async (call: PageCall): Promise<boolean> =>
  call.page.url.startsWith(`${READER}?`) &&
  (await call.runInPage(`document.body.ariaBusy === 'true'`)) === true

/** Follows the load that is about to begin. Gives false when it has not ended in time, and fails when it fails. */
async function followLoad(call: PageCall): Promise<boolean> {
  const { page } = call
  let hasBegun = false
  let hasArrived = false
  let failure: { reason: string; url: string; time: number } | undefined

  const onStart = (...[url, isInPlace, isMainFrame]: PageEvents['did-start-navigation']) => {
    if (!isMainFrame || !showsWeb(url)) return
    hasBegun = true
    if (isInPlace) hasArrived = true
    // On a slow computer the engine's own second try comes before the error page.
    else if (url !== failure?.url) failure = undefined
  }
  const onArrival = (url: string) => {
    if (!hasBegun || !showsWeb(url)) return
    hasArrived = true
    failure = undefined
  }
  const onFailure = (...[code, description, url, isMainFrame]: PageEvents['did-fail-load']) => {
    // The load that ours replaces is stopped, and so is a download that the new page starts.
    if (!isMainFrame || !isWeb(url) || (code === ABORTED && (!hasBegun || hasArrived))) return
    const why = code === ABORTED ? 'the load was stopped, or became a download' : description
    failure = { reason: `Could not load ${url}: ${why}`, url, time: Date.now() }
  }
  page.on('did-start-navigation', onStart).on('did-navigate', onArrival).on('did-fail-load', onFailure)
  try {
    for (const deadline = Date.now() + LOAD_LIMIT; Date.now() < deadline; ) {
      await call.sleep(POLL)
      if (page.isLoading()) continue
      if (failure && Date.now() - failure.time > SECOND_TRY) throw new Error(failure.reason)
      if (hasArrived && !failure && !(await awaitsArticle(call))) return true
    }
    return false
  } finally {
    page.off('did-start-navigation', onStart).off('did-navigate', onArrival).off('did-fail-load', onFailure)
  }
}

async function awaitLoad(call: PageCall): Promise<void> {
  if (!(await followLoad(call))) throw new Error('The page did not finish loading within 20 seconds.')
  await call.settle(5000)
}

/** Also of a tab that is still empty. */
function pageOf(tabId: string | undefined): PageView {
  const page = tabId === undefined ? undefined : getView(tabId)
  if (!page) throw new Error(NO_TAB)
  return page
}

/** Has the window load a web address in the call's page, which is that tab's. */
export async function loadInTab(
  window: NativeWindow,
  tabId: string | undefined,
  call: PageCall,
  address: string,
): Promise<void> {
  const url = webAddress(address)
  await beforeLeaving(call)
  emit(window, { kind: 'load-url', url, tabId })
  await awaitLoad(call)
}

/**
 * The same for a page that has to begin anew. Where only what follows the "#" differs, the engine keeps the page, with all
 * that was done in it.
 */
export async function loadAnewInTab(
  ...[window, tabId, call, address]: Parameters<typeof loadInTab>
): Promise<void> {
  const { page } = call
  const staysThere = address.includes('#') && withoutFragment(address) === withoutFragment(page.url)
  await loadInTab(window, tabId, call, address)
  if (!staysThere) return
  page.reload().catch(swallow)
  await awaitLoad(call)
}

export async function navigate(actor: Actor, input: { url: string }): Promise<string> {
  const url = webAddress(input.url)
  const tabId = workingTabId(actor)
  return PageCall.run(pageOf(tabId), async call => {
    await loadInTab(actor.window, tabId, call, url)
    return `Loaded ${call.page.url} (${call.page.title})`
  })
}

export async function newTab(actor: Actor, input: { url?: string }): Promise<string> {
  const url = input.url ? webAddress(input.url) : ''
  await beforeSelecting(actor.window)
  const tabId = await uiRequest(actor.window, 'new-tab', { url })
  if (!tabId) throw new Error('The window could not open a new tab.')
  moveToTab(actor, tabId)
  if (!url) return 'Opened an empty new tab.'
  return PageCall.run(pageOf(tabId), async call => {
    if (!(await followLoad(call))) throw new Error('The new tab did not finish loading within 20 seconds.')
    await call.settle(3000)
    return `Opened ${call.page.url} (${call.page.title})`
  })
}
