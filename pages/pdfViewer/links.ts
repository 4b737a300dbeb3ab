import type { PDFDocumentProxy } from 'pdfjs-dist'
import { isOuterLink } from '../../ext/viewers/addresses.ts'
import { EventBus, PDFLinkService } from './library.ts'

interface Column {
  readonly currentPage: number
  showPage(index: number): void
  openAt(index: number): Promise<void>
}

/** Follows the links of a document: within it by scrolling, and out of it only to the web. */
export class Links extends PDFLinkService {
  readonly #pdf: PDFDocumentProxy
  readonly #column: Column

  constructor(pdf: PDFDocumentProxy, column: Column) {
    super({ eventBus: new EventBus() })
    this.#pdf = pdf
    this.#column = column
  }

  override async goToDestination(destination: string | unknown[]): Promise<void> {
    const [page] =
      (typeof destination === 'string' ? await this.#pdf.getDestination(destination) : destination) ?? []
    if (page === undefined || page === null) return
    this.#column.showPage(Number.isInteger(page) ? page : await this.#pdf.getPageIndex(page))
  }

  /** The part of an address after its "#": a page's number, or the name of a place. */
  override setHash(hash: string): void {
    const wanted = new URLSearchParams(hash)
    const page = Number(wanted.get('page'))
    const [name = ''] = wanted.keys()
    if (page > 0) this.#column.openAt(page - 1)
    else this.goToDestination(wanted.get('nameddest') ?? name).catch(console.warn)
  }

  /** The buttons of a slide show. */
  override executeNamedAction(action: string): void {
    const { currentPage } = this.#column
    const targets = new Map([
      ['FirstPage', 0],
      ['PrevPage', currentPage - 1],
      ['NextPage', currentPage + 1],
      ['LastPage', this.#pdf.numPages - 1],
    ])
    this.#column.showPage(targets.get(action) ?? -1)
  }

  override addLinkAttributes(link: HTMLAnchorElement, url: string, newWindow?: boolean): void {
    if (isOuterLink(url)) super.addLinkAttributes(link, url, newWindow)
  }
}
