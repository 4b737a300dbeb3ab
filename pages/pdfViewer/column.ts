import type { PDFDocumentProxy } from 'pdfjs-dist'
import { throttle } from '../../ext/timing.ts'
import type { PDFText } from '../../messages/viewers.ts'
import { pageBufferFor, pagesInSight } from './layout.ts'
import { Links } from './links.ts'
import { Sheet } from './sheet.ts'

const CACHE_INTERVAL = 500
/** Between the texts that are read ahead, while nobody searches. */
const TEXT_PAUSE = 100
const IDLE_LIMIT = 10_000
/** Enough to keep the library's worker and the page both busy. */
const TEXTS_AT_ONCE = 8

const whenIdle = () => new Promise(timeIsFree => requestIdleCallback(timeIsFree, { timeout: IDLE_LIMIT }))

/** All pages of a document, one below the other. Only those near the one that is read have drawings. */
export class Column {
  readonly sheets: readonly Sheet[]
  readonly links: Links
  readonly #pageBuffer: number
  #currentPage = 0
  #inSight: Sheet[] = []
  #isFinding = false
  /** Those that a picture of the document shows. */
  #pictured: Sheet[] = []

  constructor(pdf: PDFDocumentProxy) {
    this.links = new Links(pdf, this)
    const context = { pdf, links: this.links, windowWidth: innerWidth }
    this.sheets = Array.from({ length: pdf.numPages }, (_, index) => new Sheet(index + 1, context))
    this.#pageBuffer = pageBufferFor(pdf.numPages)
  }

  /** From 0. */
  get currentPage(): number {
    return this.#currentPage
  }

  /** Settles when the first page is drawn; fails for a document that has none. */
  async show(): Promise<void> {
    const first = this.sheets[0]!
    await first.load()
    const elements = new DocumentFragment()
    for (const { element } of this.sheets) elements.append(element)
    document.body.append(elements)
    this.#findPagesInSight()
    await first.draw()
    this.updateVisiblePages()
  }

  /** Gives every page its own size, one after the other. */
  async loadSizes(onProgress: (share: number) => void): Promise<void> {
    for (const sheet of this.sheets) {
      await sheet.load().catch(console.warn)
      onProgress(1 / this.sheets.length)
    }
    this.updateVisiblePages()
  }

  /** Gives every page its text, in time that nobody needs. */
  async loadTexts(): Promise<void> {
    for (const sheet of this.sheets) {
      if (sheet.hasText) continue
      await new Promise(resolve => setTimeout(resolve, TEXT_PAUSE))
      await whenIdle()
      await sheet.readText()
    }
  }

  /** Nothing happens for a page that there is not. */
  showPage(index: number): void {
    this.sheets[index]?.element.scrollIntoView()
    this.updateVisiblePages()
  }

  /** Waits for the sizes of the pages before it, which would else push it away as they come. */
  async openAt(index: number): Promise<void> {
    await Promise.all(this.sheets.slice(0, index).map(sheet => sheet.load().catch(console.warn)))
    this.showPage(index)
  }

  updateVisiblePages(): void {
    this.#findPagesInSight()
    this.#updateCachedPages()
  }

  /** For a new pixel ratio; the pages in sight first. */
  redrawAllPages(): void {
    for (const sheet of new Set([...this.#inSight, ...this.sheets])) {
      if (sheet.isDrawn) whenIdle().then(() => sheet.redraw())
    }
  }

  /** Settles when the text of all pages can be found; true if some of it had to be made first. */
  async startFind(onProgress: (share: number) => void): Promise<boolean> {
    this.#setFinding(true)
    const missing = this.sheets.filter(sheet => !sheet.hasText)
    const queue = missing.values()
    const work = async () => {
      for (const sheet of queue) {
        if (this.#isFinding) await sheet.readText()
        onProgress(1 / missing.length)
      }
    }
    await Promise.all(Array.from({ length: TEXTS_AT_ONCE }, work))
    return missing.length > 0
  }

  endFind(): void {
    this.#setFinding(false)
    this.updateVisiblePages()
  }

  async readText(limit: number): Promise<PDFText> {
    const whole = await this.#readFrom(0, limit)
    return whole.truncated && this.#currentPage > 0 ? this.#readFrom(this.#currentPage, limit) : whole
  }

  async #readFrom(first: number, limit: number): Promise<PDFText> {
    let text = ''
    for (const sheet of this.sheets.slice(first)) {
      const words = await sheet.readWords().catch(console.warn)
      if (words?.trim()) text += `${text && '\n\n'}${words.trim()}`
      if (text.length > limit) return { text: text.slice(0, limit).toWellFormed(), truncated: true }
    }
    return { text, truncated: first > 0 }
  }

  async beginPicture(height: number): Promise<void> {
    for (const sheet of this.sheets) {
      // The next one stands where this one ends.
      await sheet.load().catch(console.warn)
      if (sheet.element.offsetTop > height) break
      sheet.element.classList.add('pictured')
      this.#pictured.push(sheet)
    }
    await Promise.all(this.#pictured.map(sheet => sheet.draw()))
  }

  endPicture(): void {
    for (const { element } of this.#pictured) element.classList.remove('pictured')
    this.#pictured = []
    this.updateVisiblePages()
  }

  #setFinding(isFinding: boolean): void {
    this.#isFinding = isFinding
    document.body.classList.toggle('finding', isFinding)
  }

  #findPagesInSight(): void {
    const { sheets } = this
    const boxOf = (index: number) => sheets[index]!.element.getBoundingClientRect()
    const { inSight, current } = pagesInSight(sheets.length, boxOf, innerHeight)
    this.#currentPage = current ?? this.#currentPage
    const before = this.#inSight
    this.#inSight = inSight.map(index => sheets[index]!)
    for (const sheet of [...before, ...this.#inSight]) {
      sheet.element.classList.toggle('in-sight', this.#inSight.includes(sheet))
    }
  }

  #updateCachedPages = throttle(() => {
    // Zoomed far out, more pages are in sight than the buffer holds.
    const wanted = new Set([this.sheets[this.#currentPage]!, ...this.#inSight, ...this.#pictured])
    for (const [index, sheet] of this.sheets.entries()) {
      const distance = Math.abs(index - this.#currentPage)
      if (distance < this.#pageBuffer) wanted.add(sheet)
      if (distance <= this.#pageBuffer || wanted.has(sheet)) continue
      sheet.free()
      // The marks of a search would go with the layer.
      if (!this.#isFinding) sheet.text.dropLayer()
    }
    for (const sheet of wanted) sheet.draw()
  }, CACHE_INTERVAL)
}
