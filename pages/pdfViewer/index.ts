import { debounce, throttle } from '../../ext/timing.ts'
import type { PDFActions } from '../../messages/viewers.ts'
import { startLanguage } from '../shared/language.ts'
import { askProgram } from '../shared/program.ts'
import { documentAddress, loadDocument, markShown } from '../shared/viewer/document.ts'
import { byId } from '../shared/viewer/settingsMenu.ts'
import { Column } from './column.ts'
import { fitControls, introduceControls, startControls, startPageCounter } from './controls.ts'
import { openPDF } from './library.ts'
import { MAX_PRINTED_PAGES, printSheets } from './print.ts'
import { startProgress, withProgress } from './progressBar.ts'
import { copyWholePages, keepAnchorShown } from './selection.ts'

const SLOW_OPENING = 3000
const SCROLL_INTERVAL = 50
const RESIZE_DELAY = 750

function downloadPDF(): void {
  if (documentAddress) askProgram({ message: 'downloadFile', url: documentAddress.href })
}

function fileName({ href }: URL): string {
  const name = href.slice(href.lastIndexOf('/') + 1)
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

function followWindow(column: Column): void {
  const updateCounter = startPageCounter(column)
  const fit = () => fitControls(outerWidth / innerWidth, column.sheets[0]!.element.offsetWidth)
  let lastPixelRatio = devicePixelRatio

  function update(): void {
    column.updateVisiblePages()
    updateCounter()
  }

  function onResized(): void {
    update()
    if (devicePixelRatio === lastPixelRatio) return
    lastPixelRatio = devicePixelRatio
    column.redrawAllPages()
  }

  addEventListener('scroll', throttle(update, SCROLL_INTERVAL))
  addEventListener('resize', fit)
  addEventListener('resize', debounce(onResized, RESIZE_DELAY))
  fit()
}

async function showPDF(address: URL): Promise<Column> {
  let isOpen = false
  const progress = startProgress()
  progress.showAfter(SLOW_OPENING, () => isOpen)
  document.title = fileName(address)
  try {
    const pdf = await openPDF((await loadDocument()).bytes)
    isOpen = true
    const { Title: title } = (await pdf.getMetadata()).info as { Title?: string }
    if (title?.trim()) document.title = title

    const column = new Column(pdf)
    await column.show()
    followWindow(column)
    copyWholePages(column.sheets)
    keepAnchorShown()
    column.links.setHash(address.hash.slice(1))
    introduceControls()
    markShown()
    column.loadSizes(progress.incrementProgress).then(() => {
      progress.finish()
      return column.loadTexts()
    })
    return column
  } catch (error) {
    progress.finish()
    throw error
  }
}

function offerDownload(error: Error): undefined {
  console.warn('error while loading PDF', error)
  const failure = byId('failure')
  failure.querySelector('p')!.textContent = error.message
  failure.hidden = false
  downloadPDF()
}

startLanguage()
startControls(downloadPDF)
/** Nothing when there is no document to show. */
const shown = documentAddress && showPDF(documentAddress).catch(offerDownload)

const parentProcessActions: PDFActions = {
  downloadPDF,
  async printPDF() {
    const column = await shown
    if (!column || column.sheets.length > MAX_PRINTED_PAGES) downloadPDF()
    else await printSheets(column.sheets).catch(downloadPDF)
  },
  async startFindInPage() {
    const column = await shown
    return column !== undefined && withProgress(onProgress => column.startFind(onProgress))
  },
  async endFindInPage() {
    const column = await shown
    column?.endFind()
  },
  readText: async limit => (await shown)?.readText(limit),
  beginPicture: async height => (await shown)?.beginPicture(height),
  endPicture: async () => (await shown)?.endPicture(),
}
Object.assign(globalThis, { parentProcessActions })
