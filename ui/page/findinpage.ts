import { fill, l } from '../../localization/index.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { PDFViewer } from '../pdfViewer/pdfViewer.ts'
import { readerView } from '../readerView/readerView.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'

type StopFindAction = 'keepSelection' | 'activateSelection' | 'clearSelection'

const byId = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind

const container = byId('findinpage-bar')
const input = byId<HTMLInputElement>('findinpage-input')
const counter = byId('findinpage-count')

let activeTab: string | null = null
let isPrivate = false
/** Of the page that is searched. The tab's record may name the next one already. */
let address: string | undefined
/** The user has searched since the bar opened, and since they were last in the page: else they keep their place there. */
let hasSearched = false

/** Closes the bar and leaves the keyboard where it is. */
function close(action: StopFindAction = 'clearSelection'): void {
  container.hidden = true
  if (activeTab === null) return
  webviews.call(activeTab, 'stopFindInPage', action)
  if (PDFViewer.isPDFViewer(activeTab)) PDFViewer.endFindInPage(activeTab)
  activeTab = null
  hasSearched = false
}

function search(): void {
  if (activeTab === null) return
  if (input.value) {
    // The user may be reading elsewhere, and about to search for something else.
    webviews.call(activeTab, 'findInPage', input.value, hasSearched ? undefined : { marksOnly: true })
    return
  }
  webviews.call(activeTab, 'stopFindInPage', 'clearSelection')
  counter.textContent = ''
}

/** The text of an article, or of a PDF's far pages, may come only now: it is searched again then. */
async function startInViewer(viewer: typeof PDFViewer | typeof readerView, tabId: string): Promise<void> {
  if ((await viewer.startFindInPage(tabId)) && tabId === activeTab && input.value) search()
}

function searchPage(tabId: string): void {
  if (PDFViewer.isPDFViewer(tabId)) startInViewer(PDFViewer, tabId)
  if (readerView.isReader(tabId)) startInViewer(readerView, tabId)
  if (input.value) search()
}

function step(forward: boolean): void {
  hasSearched = true
  if (activeTab !== null && input.value) webviews.call(activeTab, 'findInPage', input.value, { forward })
}

/** The bar that searches the shown page for a text. */
export const findinpage = {
  start(): void {
    input.placeholder = l('searchInPage')
    activeTab = tabs.getSelected()
    address = tabRecord(activeTab)?.url
    const wasPrivate = isPrivate
    isPrivate = Boolean(tabRecord(activeTab)?.private)
    // Other tabs don't show what was searched for in a private one.
    if (wasPrivate && !isPrivate) input.value = ''
    counter.textContent = ''
    container.hidden = false
    input.focus()
    input.select()
    if (activeTab !== null) searchPage(activeTab)
  },

  /** "activateSelection" follows the link that was found. */
  end({ action = hasSearched ? 'keepSelection' : 'clearSelection' }: { action?: StopFindAction } = {}): void {
    if (activeTab === null) return
    close(action)
    webviews.focus()
  },

  initialize(): void {
    input.addEventListener('input', () => {
      hasSearched = true
      search()
    })
    webviews.bindEvent('focus', tabId => {
      if (tabId === activeTab) hasSearched = false
    })
    input.addEventListener('keydown', event => {
      if (event.key === 'Enter' && !event.ctrlKey && !event.metaKey) step(!event.shiftKey)
    })
    for (const [id, forward] of [
      ['findinpage-previous-match', false],
      ['findinpage-next-match', true],
    ] as const) {
      byId(id).addEventListener('click', () => {
        input.focus()
        step(forward)
      })
    }
    byId('findinpage-end').addEventListener('click', () => findinpage.end())
    keybindings.defineShortcut({ keys: 'esc' }, () => findinpage.end(), { contexts: ['default'] })
    keybindings.defineShortcut('followLink', () => findinpage.end({ action: 'activateSelection' }))

    // Whatever takes the page's place has the keyboard already, or gives it to somebody.
    tabEditor.input.addEventListener('focus', () => close())
    webviews.bindEvent('view-hidden', tabId => {
      if (tabId === activeTab) close()
    })
    tasks.on('tab-selected', tabId => {
      if (tabId !== activeTab) close()
    })
    webviews.bindEvent('did-navigate-in-page', (tabId, url, isMainFrame) => {
      if (tabId === activeTab && isMainFrame) address = url
    })
    webviews.bindEvent('did-navigate', (tabId, url) => {
      if (tabId !== activeTab) return
      // Whoever types in the bar goes on there, whichever page comes.
      if (url !== address && webviews.typingField() !== input) close()
      address = url
    })
    webviews.bindEvent('did-finish-load', tabId => {
      if (tabId === activeTab) searchPage(tabId)
    })
    webviews.bindEvent('found-in-page', (tabId, { matches, activeMatchOrdinal }) => {
      if (tabId !== activeTab || !input.value) return
      const values = { '%i': activeMatchOrdinal, '%t': matches }
      counter.textContent = fill(l(matches === 1 ? 'findMatchesSingular' : 'findMatchesPlural'), values)
      counter.dataset.short = fill('%i/%t', values)
    })
  },
}
