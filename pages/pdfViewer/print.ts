import { withProgress } from './progressBar.ts'
import type { Sheet } from './sheet.ts'

/** Every page has to be drawn for the printer. */
export const MAX_PRINTED_PAGES = 100

/** 300 dots for each inch. */
const PRINT_SCALE = 300 / 72
/** A poster would not fit into a canvas at that resolution. */
const MAX_PIXELS = 2 ** 24
const CLEAN_UP_DELAY = 1000

let isPrinting = false

/** As a packed picture: a hundred canvases of this size would take gigabytes. */
async function drawForPrint(sheet: Sheet): Promise<HTMLImageElement> {
  const { page } = await sheet.load()
  const { width, height } = page.getViewport({ scale: 1 })
  const viewport = page.getViewport({
    scale: Math.min(PRINT_SCALE, Math.sqrt(MAX_PIXELS / (width * height))),
  })
  const canvas = Object.assign(document.createElement('canvas'), {
    width: viewport.width,
    height: viewport.height,
  })
  await page.render({ canvas, viewport, intent: 'print' }).promise
  const blob = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve))
  canvas.width = 0
  if (!blob) throw new Error('The page is too large')
  const picture = Object.assign(new Image(), { className: 'print-picture', src: URL.createObjectURL(blob) })
  await new Promise((resolve, reject) => Object.assign(picture, { onload: resolve, onerror: reject }))
  return picture
}

/** Opens the print dialog for these pages; fails when one of them can't be drawn. */
export async function printSheets(sheets: readonly Sheet[]): Promise<void> {
  if (isPrinting) return
  isPrinting = true
  const pictures: HTMLImageElement[] = []
  try {
    await withProgress(async onProgress => {
      for (const sheet of sheets) {
        pictures.push(await drawForPrint(sheet))
        onProgress(1 / sheets.length)
      }
    })
    document.body.append(...pictures)
    // Returns when the dialog has closed.
    print()
    await new Promise(resolve => setTimeout(resolve, CLEAN_UP_DELAY))
  } finally {
    for (const picture of pictures) {
      picture.remove()
      URL.revokeObjectURL(picture.src)
    }
    isPrinting = false
  }
}
