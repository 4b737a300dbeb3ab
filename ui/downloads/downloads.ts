import { toast } from '../elements/toast.ts'
import { PDFViewer } from '../pdfViewer/pdfViewer.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc } from '../util/ipc.ts'
import { updateTab } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'

const dialog = async () => (await import('./downloadsPage.ts')).downloadsPage

/** Brings the bar with the first download, and the dialog when it is asked for. */
export const downloads = {
  initialize(): void {
    let bar: Promise<typeof import('./downloadManager.ts')> | undefined
    ipc.on('download-info', async info => {
      if (info.error) toast(`${info.name} could not be downloaded. ${info.error}`, true)
      // One promise for all keeps the messages in their order.
      bar ??= import('./downloadManager.ts')
      const { downloadManager } = await bar
      downloadManager.onInfo(info)
    })
    ipc.on('downloads-blocked', () =>
      toast('This page starts too many downloads. The rest are blocked.', true),
    )
    ipc.on('set-file-view', ({ tabId, isFileView }) => updateTab(tabId, { isFileView }))
    ipc.on('openPDF', ({ tabId, url }) => PDFViewer.open(tabId, url))

    keybindings.defineShortcut('showDownloads', async () => (await dialog()).toggle())
    commandBus.handle('downloads', async () => (await dialog()).open())
  },
}
