import { fill, l } from '../../localization/index.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { PDFViewer } from '../pdfViewer/pdfViewer.ts'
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
/** What has begun to load since the bar opened. The next page may become a download, which leaves the old one there. */
let load: 'next' | 'same' | undefined

/** Closes the bar and leaves the keyboard where it is. */
function close(action: StopFindAction): void {
  container.hidden = true
  if (activeTab === null) return
  webviews.call(activeTab, 'stopFindInPage', action)
  if (PDFViewer.isPDFViewer(activeTab)) PDFViewer.endFindInPage(activeTab)
  activeTab = null
}

function search(): void {
  if (activeTab === null) return
  if (input.value) {
    webviews.call(activeTab, 'findInPage', input.value)
    return
  }
  webviews.call(activeTab, 'stopFindInPage', 'clearSelection')
  counter.textContent = ''
}

/** The viewer brings the text of far pages only now: what was searched for meanwhile is searched for again. */
async function startInPDF(tabId: string): Promise<void> {
  if ((await PDFViewer.startFindInPage(tabId)) && tabId === activeTab && input.value) search()
}

function searchPage(tabId: string): void {
  if (PDFViewer.isPDFViewer(tabId)) startInPDF(tabId)
  if (input.value) search()
}

function step(forward: boolean): void {
  if (activeTab !== null && input.value) webviews.call(activeTab, 'findInPage', input.value, { forward })
}

/** The bar that searches the shown page for a text. */
export const findinpage = {
  start(): void {
    input.placeholder = l('searchInPage')
    activeTab = tabs.getSelected()
    load = undefined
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
  end({ action = 'keepSelection' }: { action?: StopFindAction } = {}): void {
    if (activeTab === null) return
    close(action)
    webviews.focus()
  },

  initialize(): void {
    input.addEventListener('input', search)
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
    tabEditor.input.addEventListener('focus', () => close('keepSelection'))
    webviews.bindEvent('view-hidden', tabId => {
      if (tabId === activeTab) close('keepSelection')
    })
    tasks.on('tab-selected', tabId => {
      if (tabId !== activeTab) close('keepSelection')
    })
    webviews.bindEvent('did-start-navigation', (tabId, url, isInPlace, isMainFrame) => {
      if (tabId !== activeTab || !isMainFrame || isInPlace) return
      load = url === tabRecord(tabId)?.url ? 'same' : 'next'
    })
    webviews.bindEvent('did-navigate', tabId => {
      if (tabId !== activeTab || load !== 'next') return
      close('keepSelection')
      if (document.hasFocus()) webviews.focus()
    })
    webviews.bindEvent('did-finish-load', tabId => {
      if (tabId !== activeTab || load !== 'same') return
      load = undefined
      searchPage(tabId)
    })
    webviews.bindEvent('found-in-page', (tabId, { matches, activeMatchOrdinal }) => {
      if (tabId !== activeTab || !input.value) return
      const text = l(matches === 1 ? 'findMatchesSingular' : 'findMatchesPlural')
      counter.textContent = fill(text, { '%i': activeMatchOrdinal, '%t': matches })
    })
  },
}
