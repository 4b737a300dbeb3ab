import { join } from 'node:path'
import { readFiltering } from '../../ext/settings/filtering.ts'
import { documentOfViewer } from '../../ext/viewers/addresses.ts'
import { ABORTED, RELAYED_EVENTS } from '../../messages/tabs/pageEvents.ts'
import {
  type CreateView,
  type NavigationHistory,
  PAGE_MEMBERS,
  type PageMembers,
  type ViewBounds,
} from '../../messages/tabs/pages.ts'
import type { MessageBoxOptions } from '../../messages/windows/windows.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import { scrolledTo, textsOf, withoutTexts } from '../../platform/pages/memory.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { handle, relayPageMessages } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { neighbours } from '../neighbours.ts'
import { settings } from '../settings/settings.ts'
import { userDataPath } from '../util/program.ts'
import { mayCloseTabs, questionBeforeClosing } from '../windows/unsavedWork.ts'
import { sendToAllWindows, windows } from '../windows/windows.ts'
import { watchForCrashes } from './crashedPage.ts'
import { keptHistories } from './keptHistories.ts'
import { openLastTexts } from './lastTexts.ts'

/** A pop-up that no tab takes must not play on unseen. */
const ADOPTION_LIMIT = 10_000

interface TabView {
  page: PageView
  /** The tab was opened for an address, and not for the user to enter one. */
  hasOwnAddress: boolean
  hasLoaded: boolean
  /** The last load ended without a page. */
  isAborted?: boolean
  /** For the way back from reader view, which takes the article's place. */
  recallArticle?: () => void
}

const viewMap = new Map<string, TabView>()
let lastTexts: ReturnType<typeof openLastTexts> | undefined
const popups = new Map<string, { page: PageView; timer: NodeJS.Timeout }>()

const pageListeners: ((tabId: string, page: PageView) => void)[] = []

/** Tells of every page that a tab gets, before its first load. */
export const onTabPage = (listener: (typeof pageListeners)[number]): void => void pageListeners.push(listener)

const closeListeners: ((tabId: string) => void)[] = []

/** Tells of a tab that is gone for good, and not just asleep. */
export const onTabClosed = (listener: (tabId: string) => void): void => void closeListeners.push(listener)

export const getView = (id: string): PageView | undefined => viewMap.get(id)?.page

/** Until its first address a page is an empty white rectangle. */
export const canBeShown = (id: string): boolean => viewMap.get(id)?.hasLoaded === true

export function getTabIDFromWebContents(page: PageView): string | undefined {
  for (const [id, view] of viewMap) if (view.page === page) return id
  return undefined
}

const windowThatSelected = (id: string) =>
  windows.getAll().find(win => windows.getState(win).selectedView === id)

/** The window in which the user sees the page. */
export function getWindowFromViewContents(page: PageView): NativeWindow | undefined {
  const id = getTabIDFromWebContents(page)
  if (id === undefined) return undefined
  return windowThatSelected(id) ?? neighbours.split?.windowForView(id)
}

/** The window that is told what happens in a page. */
export const listenerOf = (page: PageView): NativeWindow | undefined =>
  getWindowFromViewContents(page) ?? windows.getCurrent()

export const runsPageScripts = (): boolean =>
  !readFiltering(settings.get('filtering')).contentTypes.includes('script')

/** Keeps a page that another one opened until a tab takes it over under the given id. */
export function keepPopup(popupId: string, page: PageView): void {
  const timer = setTimeout(() => {
    popups.delete(popupId)
    page.close()
  }, ADOPTION_LIMIT)
  popups.set(popupId, { page, timer })
}

function adoptPopup(popupId: string): PageView | undefined {
  const popup = popups.get(popupId)
  if (!popup) return undefined
  popups.delete(popupId)
  clearTimeout(popup.timer)
  popup.page.setBackground('#fff')
  popup.page.setRunsScripts(runsPageScripts())
  return popup.page
}

async function createView(
  { id, existingViewId, partition, bounds, url, isGuess, scrollPosition }: CreateView,
  window: NativeWindow,
): Promise<void> {
  closing.delete(id)
  const before = getView(id)
  // The interface was started anew, after a crash for instance: the page goes on with its history.
  if (before?.url && before.partition === partition && !existingViewId) {
    before.setBounds(bounds)
    return
  }
  if (before) {
    console.warn('Creating duplicate view')
    destroyView(id)
  }
  const page = existingViewId
    ? adoptPopup(existingViewId)
    : platform.pages.create({
        partition,
        window,
        bounds,
        runsScripts: runsPageScripts(),
        canWait: url === undefined,
      })
  if (!page) return
  page.setBounds(bounds)
  if (page.isPrivate) watchPrivateTabs(window)
  // An empty private tab shows one of the browser's own pages.
  const hasOwnAddress = url !== undefined && !url.startsWith('zuli:')
  const view: TabView = { page, hasOwnAddress, hasLoaded: existingViewId !== undefined }
  viewMap.set(id, view)
  page.on('did-fail-load', (code, _description, _url, isMainFrame) => {
    if (!isMainFrame) return
    view.isAborted = code === ABORTED
    takeBackEmptyPage(view)
  })
  watchForCrashes(page)
  relayEvents(id, page)
  for (const listener of pageListeners) listener(id, page)
  neighbours.extensions?.tabCreated(page, window)
  // What its opener has written into it came before anybody listened.
  if (page.title) page.emit('page-title-updated', page.title, true)
  if (url) await loadURLInView(id, url, window, isGuess, scrollPosition)
}

/**
 * A first load that became a download leaves an empty tab: the window's own new tab page shows again. Not in one that
 * a page has opened, as that closes with the question for its file.
 */
function takeBackEmptyPage(view: TabView): void {
  const { page } = view
  if (!view.isAborted || page.url || page.opener || page.isLoading()) return
  const { window } = page
  view.hasLoaded = false
  page.detach()
  if (window?.isFocused) window.focusInterface().catch(swallow)
}

/**
 * The user has said where the file of a page goes. A tab that was opened for the file alone is of no more use; one in
 * which they have entered its address waits for the next.
 */
export function leaveEmptyPage(page: PageView): void {
  const id = getTabIDFromWebContents(page)
  const view = id === undefined ? undefined : viewMap.get(id)
  if (!page.url && (page.opener || view?.hasOwnAddress)) page.emit('close-requested', { isAsked: false })
  else if (id !== undefined && view?.isAborted) getWindowFromViewContents(page)?.send('awaitAddress', id)
}

function relayEvents(tabId: string, page: PageView): void {
  for (const event of RELAYED_EVENTS) {
    page.on(event, (...args: unknown[]) => {
      listenerOf(page)?.send('view-event', { tabId, event, args })
    })
  }
}

/** A page has none until it is given the kept one. */
function historyOf(id: string): NavigationHistory | undefined {
  const history = getView(id)?.history
  return history?.entries.length ? history : keptHistories.get(id)
}

function destroyView(id: string): void {
  const view = viewMap.get(id)
  if (!view) return
  if (!view.page.isPrivate) keptHistories.keep(id, historyOf(id), view.page.remember())
  neighbours.split?.viewDestroyed(id)
  for (const win of windows.getAll()) {
    const state = windows.getState(win)
    if (state.selectedView === id) state.selectedView = null
  }
  viewMap.delete(id)
  view.page.close()
}

/** Tabs that are closed for the user, whose page has yet to say whether it has unsaved work. */
const closing = new Set<string>()

async function closeView(id: string, window: NativeWindow): Promise<MessageBoxOptions | undefined> {
  const page = getView(id)
  if (!page?.live) {
    destroyView(id)
    return undefined
  }
  closing.add(id)
  const question = await questionBeforeClosing(page, window)
  // One that was reopened meanwhile goes on with this page.
  if (!closing.delete(id) || question) return question
  destroyView(id)
  for (const listener of closeListeners) listener(id)
  return undefined
}

export function destroyAllViews(): void {
  for (const id of [...viewMap.keys()]) destroyView(id)
}

/** The next run gives back what is written in the pages of these tabs. */
export async function keepTexts(tabIds: readonly string[]): Promise<void> {
  const texts = await Promise.all(
    tabIds.map(async id => {
      const text = textsOf(await getView(id)?.remember()) ?? lastTexts?.get(id)
      return text ? [[id, text] as const] : []
    }),
  )
  lastTexts?.keep(Object.fromEntries(texts.flat()))
}

const watchedWindows = new WeakSet<NativeWindow>()

/** Private tabs end with the window that holds their pages, whichever task it shows by then. */
function watchPrivateTabs(window: NativeWindow): void {
  if (watchedWindows.has(window)) return
  watchedWindows.add(window)
  window.once('closed', () => {
    const left = [...viewMap].flatMap(([id, { page }]) => (page.isPrivate && !page.live ? id : []))
    windows.getAll()[0]?.send('end-private-tabs', left)
  })
}

function setView(id: string, window: NativeWindow): void {
  const view = viewMap.get(id)
  const state = windows.getState(window)
  if (view?.page.isPrivate) watchPrivateTabs(window)
  if (!view || (state.selectedView === id && view.page.window === window)) return
  for (const shown of platform.pages.shownIn(window)) {
    if (shown !== view.page && !neighbours.split?.isPairView(window, shown)) shown.detach()
  }
  if (view.hasLoaded) view.page.attach(window)
  else view.page.settleIn(window)
  state.selectedView = id
  neighbours.extensions?.tabSelected(view.page, window)
}

const setBounds = (id: string, bounds: ViewBounds) => getView(id)?.setBounds(bounds)

/**
 * A page without an address can't pass on what is typed: the interface takes the keyboard then. One that another page
 * has just opened will have an address, or be written by its opener.
 */
async function focusView(id: string, asked: number): Promise<void> {
  const page = getView(id)
  if (!page) return
  if (page.opener || page.url || page.isLoading()) await page.focus(asked)
  else await getWindowFromViewContents(page)?.focusInterface()
}

function hideCurrentView(window: NativeWindow, takesKeyboard: boolean): void {
  const state = windows.getState(window)
  if (state.selectedView) {
    getView(state.selectedView)?.detach()
    state.selectedView = null
    if (takesKeyboard && window.isFocused) window.focusInterface().catch(swallow)
  }
  neighbours.split?.hide(window)
}

async function loadURLInView(
  id: string,
  url: string,
  window: NativeWindow | undefined,
  isGuess = false,
  scrollPosition = 0,
): Promise<void> {
  const view = viewMap.get(id)
  if (!view) return
  const { page } = view
  view.isAborted = false
  const history = view.hasLoaded ? undefined : keptHistories.leadingTo(id, url)
  if (!view.hasLoaded) {
    view.hasLoaded = true
    // A dark site paints before the white shows, and an empty tab shows the window's own background.
    page.once('dom-ready', () => page.setBackground('#fff'))
    if (window && windows.getState(window).selectedView === id) page.attach(window)
  }
  if (documentOfViewer(url)?.href === page.url) view.recallArticle = await page.keepForReturn()
  else if (documentOfViewer(page.url)?.href === url) view.recallArticle?.()
  const place = lastTexts?.take(id) ?? (scrollPosition > 0 ? scrolledTo(url, scrollPosition) : undefined)
  const memory = keptHistories.memoryOf(id)?.then(known => known ?? place)
  if (history) await page.restoreHistory(history, isGuess, memory ?? place)
  else await page.load(url, isGuess, place)
  takeBackEmptyPage(view)
}

/** Also for a tab that is still empty, whose page is not shown yet. */
export function loadInTab(page: PageView, url: string): void {
  const id = getTabIDFromWebContents(page)
  if (id !== undefined) loadURLInView(id, url, windowThatSelected(id)).catch(swallow)
}

function callPage(id: string, method: keyof PageMembers, args: unknown[]): unknown {
  if (!Object.hasOwn(PAGE_MEMBERS, method)) throw new Error('Not allowed')
  const page = getView(id)
  if (!page) throw new Error('The tab has no page')
  if (method === 'zoomFactor') {
    const before = page.zoomFactor
    if (typeof args[0] !== 'number') return before
    page.zoomFactor = args[0]
    neighbours.corvSiteZoom?.remember(page)
    return before
  }
  return (page[method] as (...args: unknown[]) => unknown).apply(page, args)
}

async function saveCapture(id: string): Promise<void> {
  const page = getView(id)
  const picture = await page?.capture()
  if (picture) await page?.downloadURL(picture)
}

/** Owns one page for each tab, and lets the windows drive them. */
export function initialize(): void {
  lastTexts = openLastTexts(join(userDataPath, 'writtenTexts.json'))
  handle('createView', createView)
  handle('destroyView', destroyView)
  handle('closeView', closeView)
  handle('mayCloseTabs', (ids, window) =>
    mayCloseTabs(
      ids.flatMap(id => getView(id) ?? []),
      window,
    ),
  )
  handle('setView', async ({ id, bounds, focusAsked }, window) => {
    setView(id, window)
    setBounds(id, bounds)
    if (focusAsked !== undefined && window.isFocused) await focusView(id, focusAsked)
  })
  handle('tabs:closed', ids => {
    for (const id of ids) if (!viewMap.has(id)) for (const listener of closeListeners) listener(id)
  })
  handle('tabs:copy-history', ({ from, to }) => {
    const memory = getView(from)?.remember() ?? keptHistories.memoryOf(from)
    keptHistories.keep(to, historyOf(from), withoutTexts(memory))
  })
  handle('tabs:keep-histories', keptHistories.keepOnly)
  handle('tabs:forget-histories', ({ since, url }) => {
    keptHistories.forget(since, url)
    lastTexts?.forget(url)
    sendToAllWindows('visitsForgotten', { url })
  })
  handle('tabSelected', (id, window) => {
    windows.getState(window).selectedTab = id
  })
  handle('setBounds', ({ id, bounds }) => setBounds(id, bounds))
  // In a window that is behind another, taking the keyboard would bring it to the front.
  handle('focusView', async ({ id, asked }, window) => {
    if (window.isFocused) await focusView(id, asked)
  })
  handle('hideCurrentView', ({ takesKeyboard }, window) => hideCurrentView(window, takesKeyboard))
  handle('loadURLInView', ({ id, url, isGuess }, window) => loadURLInView(id, url, window, isGuess))
  handle('callViewMethod', ({ id, method, args }) => callPage(id, method, args))
  handle('getNavigationHistory', id => getView(id)?.getNavigationHistory() ?? null)
  handle('getCapture', ({ id, width, height }) => getView(id)?.capturePreview({ width, height }))
  handle('loadAddress', (url, { page }) => page.load(url))
  handle('close-window', (_, { page, frameId }) => {
    if (frameId === page.documentId) page.emit('close-requested', { isAsked: true })
  })
  handle('saveViewCapture', ({ id }) => saveCapture(id))

  settings.listen('filtering', () => {
    for (const { page } of viewMap.values()) page.setRunsScripts(runsPageScripts())
  })

  relayPageMessages((name, data, { page, frameId, frameURL }) => {
    const id = getTabIDFromWebContents(page)
    if (id === undefined) neighbours.corvApps?.hearPage(page, name, data)
    else listenerOf(page)?.send('view-ipc', { id, name, data, frameId, frameURL })
  })
}
