import { VIEW_SOURCE } from '../../platform/addresses.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { neighbours } from '../neighbours.ts'
import { listenerOf, onTabPage } from '../tabs/viewManager.ts'

/** The viewer asks for the address again, without what a form has sent. */
export const opensInPDFViewer = (page: PageView): boolean =>
  page.contentType === 'application/pdf' &&
  !platform.pages.wasPosted(page) &&
  !neighbours.extensions?.filtersRequests(page)

/** Tells the window whether a tab shows a page or a file, and hands a PDF to the viewer. */
export function initialize(): void {
  onTabPage((tabId, page) => {
    page.on('did-navigate', url => {
      const type = url.startsWith(VIEW_SOURCE) ? '' : page.contentType
      const window = listenerOf(page)
      window?.send('set-file-view', { tabId, url, isFileView: type !== '' && type !== 'text/html' })
      if (type && opensInPDFViewer(page)) window?.send('openPDF', { tabId, url })
    })
  })
}
