import { saveAddress } from '../downloads/saveAddress.ts'
import { toast } from '../elements/toast.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { neighbours } from '../neighbours.ts'
import { findinpage } from '../page/findinpage.ts'
import { webviewGestures } from '../page/webviewGestures.ts'
import { PDFViewer } from '../pdfViewer/pdfViewer.ts'
import { readerView } from '../readerView/readerView.ts'
import { onSelectedTab, tabs } from '../tabState/tabState.ts'
import { browserParity } from '../tabs/browserParity.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { windowState } from '../util/windowState.ts'
import { webviews } from '../webviews/webviews.ts'
import { focusMode } from '../windows/focusMode.ts'
import { typeInNewWindow } from '../windows/typedAhead.ts'

async function savePage(tabId: string): Promise<void> {
  const { url, title, isFileView } = tabs.get(tabId)!
  if (!url) return
  if (isFileView) {
    saveAddress(tabId, url)
    return
  }
  await ipc
    .invoke('savePage', { tabId, title })
    .catch(error => toast(`The page could not be saved. ${error.message}`, true))
}

/** The commands of the menus and shortcuts; most act on the selected tab. */
export const menuRenderer = {
  addTab({ url }: { url?: string } = {}): void {
    if (!focusMode.refuses()) browserUI.addTab(tabs.add({ url }, { atEnd: true }), { enterEditMode: !url })
  },

  addPrivateTab(): void {
    if (!focusMode.refuses()) browserUI.addTab(tabs.add({ private: true }))
  },

  addWindow(): void {
    if (focusMode.refuses()) return
    ipc.send('newWindow', {})
    typeInNewWindow()
  },

  openSettings: (): void => menuRenderer.addTab({ url: 'zuli://app/pages/settings/index.html' }),
  openAbout: (): void => menuRenderer.addTab({ url: 'zuli://app/pages/about/index.html' }),

  openEditor: onSelectedTab(tabId => tabEditor.show(tabId)),
  showBookmarks: onSelectedTab(tabId => tabEditor.show(tabId, '!bookmarks ')),
  showHistory: onSelectedTab(tabId => tabEditor.show(tabId, '!history ')),

  goBack: onSelectedTab(tabId => void webviews.goBackIgnoringRedirects(tabId).catch(swallow)),
  goForward: onSelectedTab(tabId => webviews.goForward(tabId)),
  hardReload: onSelectedTab(tabId => browserParity.hardReload(tabId)),

  zoomIn: onSelectedTab(webviewGestures.zoomWebviewIn),
  zoomOut: onSelectedTab(webviewGestures.zoomWebviewOut),
  zoomReset: onSelectedTab(webviewGestures.resetWebviewZoom),

  findInPage: (): void => findinpage.start(),

  print: onSelectedTab(tabId => {
    // A page behind its picture would print nothing.
    if (webviews.placeholderRequests.length > 0) return
    if (PDFViewer.isPDFViewer(tabId)) PDFViewer.printPDF(tabId)
    else if (readerView.isReader(tabId)) readerView.printArticle(tabId)
    else webviews.call(tabId, 'print')
  }),

  saveCurrentPage: onSelectedTab(tabId => {
    if (PDFViewer.isPDFViewer(tabId)) PDFViewer.savePDF(tabId)
    else savePage(tabId)
  }),
  viewSource: onSelectedTab(tabId => browserParity.viewSource(tabId)),
  inspectPage: onSelectedTab(tabId => webviews.call(tabId, 'toggleDevTools')),

  toggleFullScreen(): void {
    // A page that fills the screen leaves the window its own state, which has then nothing to change.
    if (document.fullscreenElement && !windowState.isFullScreen) document.exitFullscreen().catch(swallow)
    else ipc.send('setFullScreen', !windowState.isFullScreen)
  },

  initialize(): void {
    // The main process opens what other programs hand to the browser, for the user to see at once.
    ipc.on('addTab', tab => {
      neighbours.taskOverlay?.hide()
      menuRenderer.addTab(tab)
    })
  },
}
