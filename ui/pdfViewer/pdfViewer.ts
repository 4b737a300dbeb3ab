import { isViewable, PDF_VIEWER } from '../../ext/viewers/addresses.ts'
import type { PDFActions } from '../../messages/viewers.ts'
import { swallow } from '../util/debug.ts'
import { createViewer } from '../viewers/viewer.ts'

const viewer = createViewer<PDFActions>(PDF_VIEWER, 'PDF viewer')

/** A page that is still loading, or leaving, does nothing. */
function run(tabId: string, action: keyof PDFActions, attempt: string): Promise<unknown> {
  if (!viewer.isShownIn(tabId)) throw new Error(`attempting to ${attempt} in a tab that isn't a PDF viewer`)
  return viewer.run(tabId, action).catch(swallow)
}

/** Shows PDF documents in the browser's own viewer. */
export const PDFViewer = {
  isPDFViewer: viewer.isShownIn,

  open(tabId: string, url: string): void {
    // A document that a page has made exists only in the engine's own viewer.
    if (isViewable(url)) viewer.open(tabId, url)
  },

  printPDF: (tabId: string): void => void run(tabId, 'printPDF', 'print'),
  savePDF: (tabId: string): void => void run(tabId, 'downloadPDF', 'save'),

  /** Gives true when more text has become searchable since the call. */
  startFindInPage: (tabId: string): Promise<boolean> =>
    run(tabId, 'startFindInPage', 'call startFindInPage').then(Boolean),
  endFindInPage: (tabId: string): void => void run(tabId, 'endFindInPage', 'call endFindInPage'),

  initialize: viewer.guardAddress,
}
