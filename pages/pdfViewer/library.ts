// In this order: the second module takes the first from a global, which the first sets as it loads.
import { GlobalWorkerOptions, getDocument, type PDFDocumentProxy } from 'pdfjs-dist'

export { EventBus, PDFLinkService, PDFPageView, TextLayerBuilder } from 'pdfjs-dist/web/pdf_viewer.mjs'

/** The build puts these beside the page. */
export const libraryFile = (name: string): string => new URL(`library/${name}`, location.href).href

// Started here, it gets ready while the document is on its way.
GlobalWorkerOptions.workerPort = new Worker(libraryFile('worker.js'), { type: 'module' })

export const openPDF = (data: Uint8Array): Promise<PDFDocumentProxy> =>
  getDocument({
    data,
    isEvalSupported: false,
    cMapUrl: libraryFile('cmaps/'),
    standardFontDataUrl: libraryFile('standard_fonts/'),
    wasmUrl: libraryFile('wasm/'),
    iccUrl: libraryFile('iccs/'),
  }).promise
