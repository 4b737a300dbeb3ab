import { createReaderDecision } from '../../ext/readerView/readerDecision.ts'
import { documentOfViewer, isViewable, READER } from '../../ext/viewers/addresses.ts'
import { l } from '../../localization/index.ts'
import type { PageEvents } from '../../messages/tabs/pageEvents.ts'
import type { ReaderActions } from '../../messages/viewers.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { onSelectedTab, tabs, tasks } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { createViewer } from '../viewers/viewer.ts'
import { tabRecord, updateTab, webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'

const viewer = createViewer<ReaderActions>(READER, 'reader view')
export const readerDecision = createReaderDecision(settings)

/** A private tab stores nothing. The articles whose reader view it has left are kept here, for as long as it lives. */
const leftInPrivate = new Map<string, Set<string>>()

/** Tabs that show what a program from outside has loaded. In reader view it would lose the page. */
const loadedFromOutside = new Set<string>()

function remember(tabId: string, url: string, isReaderable: boolean): void {
  if (!tabRecord(tabId)?.private) readerDecision.setURLStatus(url, isReaderable)
  else if (!isReaderable) {
    leftInPrivate.set(tabId, new Set(leftInPrivate.get(tabId)).add(readerDecision.trimURL(url)))
  }
}

function shouldRedirect(tabId: string, url: string): number {
  if (!isViewable(url) || loadedFromOutside.has(tabId)) return -1
  if (leftInPrivate.get(tabId)?.has(readerDecision.trimURL(url))) return -1
  return readerDecision.shouldRedirect(url)
}

function toggle(tabId: string): void {
  if (readerView.isReader(tabId)) readerView.exit(tabId)
  else readerView.enter(tabId)
}

const buttonOf = (tabId: string) =>
  document.querySelector<HTMLElement>(`.reader-button[data-tab="${CSS.escape(tabId)}"]`)

const wasPosted = (tabId: string, url: string) => ipc.invoke('wasPosted', { tabId, url })

/** A page that may be the answer to a form loads first, and then tells whether it is an article. */
function onNavigationStart(
  tabId: string,
  ...[url, isInPlace, isMainFrame, mayBePosted, isOutside]: PageEvents['did-start-navigation']
): void {
  if (isInPlace || !isMainFrame || !tabs.has(tabId)) return
  if (isOutside) loadedFromOutside.add(tabId)
  else loadedFromOutside.delete(tabId)
  if (!mayBePosted && shouldRedirect(tabId, url) === 1) viewer.open(tabId, url)
  else updateTab(tabId, { readerable: false })
}

/** A quick page says so before the tab's record has its address. */
async function onCanReader(tabId: string, url: string): Promise<void> {
  if (!tabs.has(tabId) || !isViewable(url) || (await wasPosted(tabId, url))) return
  if (!readerView.isReader(tabId) && shouldRedirect(tabId, url) >= 0) viewer.open(tabId, url)
  updateTab(tabId, { readerable: true })
}

/** Shows articles without the layout of their sites: when asked, and by itself where they are known to read well. */
export const readerView = {
  isReader: viewer.isShownIn,

  getButton(tabId: string): HTMLElement {
    const button = make('button', 'reader-button tab-icon', icon('carbon:notebook'))
    button.role = 'button'
    button.tabIndex = -1
    button.dataset.tab = tabId
    button.addEventListener('click', event => {
      event.stopPropagation()
      toggle(tabId)
      webviews.focus()
    })
    readerView.updateButton(tabId, button)
    return button
  },

  updateButton(tabId: string, button = buttonOf(tabId)): void {
    if (!button) return
    const isReader = readerView.isReader(tabId)
    button.classList.toggle('is-reader', isReader)
    button.title = l(isReader ? 'exitReaderView' : 'enterReaderView')
    if (!isReader) button.classList.toggle('can-reader', tabRecord(tabId)?.readerable === true)
  },

  /** The answer to a form stays: it would be lost. */
  async enter(tabId: string, url = tabRecord(tabId)?.url ?? ''): Promise<void> {
    if (isViewable(url) && !(await wasPosted(tabId, url))) viewer.open(tabId, url)
  },

  /** The article no longer opens in reader view by itself, until it is read there again. */
  exit(tabId: string): void {
    const article = documentOfViewer(tabRecord(tabId)?.url ?? '')
    if (!article) return
    remember(tabId, article.href, false)
    webviews.update(tabId, article.href)
  },

  printArticle(tabId: string): void {
    if (!readerView.isReader(tabId)) throw new Error("attempting to print in a tab that isn't a reader page")
    viewer.run(tabId, 'printArticle').catch(swallow)
  },

  /** Gives true when the article has come since the call. */
  startFindInPage: (tabId: string): Promise<boolean> =>
    viewer.run(tabId, 'startFindInPage').catch(swallow).then(Boolean),

  initialize(): void {
    viewer.guardAddress()
    webviews.bindEvent('did-start-navigation', onNavigationStart)
    webviews.bindIPC('canReader', (tabId, _data, _frameId, url) => onCanReader(tabId, url))
    webviews.bindIPC('articleFound', (tabId, _data, _frameId, readerURL) => {
      const article = documentOfViewer(readerURL)
      if (!article || !readerView.isReader(tabId)) return
      remember(tabId, article.href, true)
      if (!tabRecord(tabId)?.private) viewer.run(tabId, 'offerAutomaticReader').catch(swallow)
    })
    webviews.bindIPC('exitReaderView', readerView.exit)
    tasks.on('tab-updated', (...[tabId, key]) => {
      if (key === 'url' || key === 'readerable') readerView.updateButton(tabId)
    })
    tasks.on('tab-destroyed', tabId => {
      leftInPrivate.delete(tabId)
      loadedFromOutside.delete(tabId)
    })
    keybindings.defineShortcut('toggleReaderView', onSelectedTab(toggle))
  },
}
