import { AnnotationMode, type PageViewport, type PDFDocumentProxy, type PDFPageProxy } from 'pdfjs-dist'
import { CSS_UNITS, pageScale } from './layout.ts'
import { libraryFile, PDFPageView } from './library.ts'
import type { Links } from './links.ts'
import { SheetText } from './sheetText.ts'

/** What the pages of one document share. */
export interface SheetContext {
  pdf: PDFDocumentProxy
  links: Links
  /** As the document was opened: all pages get the same zoom, whenever they arrive. */
  windowWidth: number
}

interface LoadedPage {
  page: PDFPageProxy
  scale: number
  viewport: PageViewport
}

const LOADING_MARK_LIMIT = 2000
const WITHOUT_TEXT_LAYER = 0

/** In place of the translations that the library would set up anew for each page. */
const noTexts = { pause() {}, resume() {}, async translate() {}, async translateOnce() {} }

/** One page in the column. It has its place from the start; its size, text and drawing come when they are asked for. */
export class Sheet {
  readonly element = document.createElement('div')
  readonly text = new SheetText(this.element)
  readonly #number: number
  readonly #context: SheetContext
  #loaded: Promise<LoadedPage> | undefined
  #reading: Promise<void> | undefined
  #hasText = false
  /** While the drawing is wanted. */
  #drawing: Promise<void> | undefined
  #view: InstanceType<typeof PDFPageView> | undefined

  constructor(number: number, context: SheetContext) {
    this.#number = number
    this.#context = context
    this.element.className = 'page-container'
  }

  get hasText(): boolean {
    return this.#hasText
  }

  /** Also while it is being drawn. */
  get isDrawn(): boolean {
    return this.#drawing !== undefined
  }

  /** Gives the page its own size. */
  load(): Promise<LoadedPage> {
    const { pdf, windowWidth } = this.#context
    this.#loaded ??= pdf.getPage(this.#number).then(page => {
      const scale = pageScale(page.getViewport({ scale: 1 }).width, windowWidth, pdf.numPages)
      const viewport = page.getViewport({ scale: scale * CSS_UNITS })
      const measures = {
        '--width': `${Math.floor(viewport.width)}px`,
        '--height': `${Math.floor(viewport.height)}px`,
        '--scale-factor': String(viewport.scale),
        '--user-unit': String(viewport.userUnit),
      }
      // The first page stands in for all that are not there yet, and most need no more than that.
      const { style } = this.#number === 1 ? document.body : this.element
      for (const [name, value] of Object.entries(measures)) {
        if (document.body.style.getPropertyValue(name) !== value) style.setProperty(name, value)
      }
      return { page, scale, viewport }
    })
    return this.#loaded
  }

  /** Makes the page's text one that can be found. */
  readText(): Promise<void> {
    this.#reading ??= this.load()
      .then(({ page }) => this.text.read(page))
      .catch(error => console.warn(`The text of page ${this.#number} could not be read`, error))
      .then(() => {
        this.#hasText = true
      })
    return this.#reading
  }

  /** The page's text as people read it. */
  async readWords(): Promise<string> {
    const { page } = await this.load()
    const { items } = await page.getTextContent()
    return items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')
  }

  /** Draws the page with its links and its text layer, unless that is done. One that fails stays empty. */
  draw(): Promise<void> {
    this.#drawing ??= this.#draw()
    return this.#drawing
  }

  async #draw(): Promise<void> {
    const endLoading = () => this.element.classList.remove('loading')
    this.element.classList.add('loading')
    setTimeout(endLoading, LOADING_MARK_LIMIT)
    try {
      const loaded = await this.load()
      if (!this.isDrawn || this.#view) return
      this.#view = this.#makeView(loaded)
      this.element.prepend(this.#view.div)
      await this.#view.draw()
      if (this.isDrawn) await this.text.showLayer(loaded.page, loaded.viewport)
    } catch (error) {
      if (this.isDrawn) console.warn(`Page ${this.#number} could not be drawn`, error)
    } finally {
      endLoading()
    }
  }

  /** For another pixel ratio. The old drawing stays until the new one is whole. */
  async redraw(): Promise<void> {
    this.#view?.update({})
    await this.#view?.draw().catch(console.warn)
  }

  free(): void {
    this.#drawing = undefined
    this.#view?.destroy()
    this.#view?.div.remove()
    this.#view = undefined
  }

  #makeView({ page, scale, viewport }: LoadedPage): InstanceType<typeof PDFPageView> {
    const { links, pdf } = this.#context
    const view = new PDFPageView({
      id: this.#number,
      scale,
      defaultViewport: viewport,
      eventBus: links.eventBus,
      textLayerMode: WITHOUT_TEXT_LAYER,
      // What is typed into a form could not be saved.
      annotationMode: AnnotationMode.ENABLE,
      imageResourcesPath: libraryFile('images/'),
      enableDetailCanvas: false,
      layerProperties: { linkService: links, annotationStorage: pdf.annotationStorage },
      l10n: noTexts as never,
    })
    view.setPdfPage(page)
    return view
  }
}
