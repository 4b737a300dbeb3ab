import type { PageViewport, PDFPageProxy } from 'pdfjs-dist'
import { debounce } from '../../ext/timing.ts'
import { TEXT_MOVED } from '../../messages/viewers.ts'
import { TextLayerBuilder } from './library.ts'

const announceMove = debounce(() => dispatchEvent(new Event(TEXT_MOVED)), 50)

/** Also when a selection has only begun there: the user may scroll on to where it shall end. */
function isInSelection(element: HTMLElement): boolean {
  const selection = getSelection()
  return (
    selection !== null && (selection.containsNode(element, true) || element.contains(selection.anchorNode))
  )
}

/**
 * The invisible text of a page. Near the reader it is a layer with every word in its place, which can be selected.
 * Elsewhere it is one plain block, which can be found: the layers of 2,000 pages are 400,000 elements, and one search
 * through them takes half a minute.
 */
export class SheetText {
  readonly #container: HTMLElement
  readonly #block = document.createElement('div')
  #layer: InstanceType<typeof TextLayerBuilder> | undefined

  constructor(container: HTMLElement) {
    this.#container = container
    this.#block.className = 'text-block'
  }

  /** Whether a node is one of the words that can be selected. */
  holds(node: Node): boolean {
    return this.#layer?.div.contains(node) ?? false
  }

  /** A line for each element that the layer has, so that a search counts the same in both. */
  async read(page: PDFPageProxy): Promise<void> {
    const { items } = await page.getTextContent({ disableNormalization: true })
    this.#block.textContent = items.map(item => ('str' in item ? item.str : '')).join('\n')
    if (!this.#layer?.div.isConnected) this.#container.append(this.#block)
  }

  async showLayer(pdfPage: PDFPageProxy, viewport: PageViewport): Promise<void> {
    if (this.#layer) return
    const onAppend = (layer: HTMLElement) => {
      if (layer !== this.#layer?.div) return
      this.#block.remove()
      this.#container.append(layer)
      announceMove()
    }
    this.#layer = new TextLayerBuilder({ pdfPage, onAppend })
    await this.#layer.render({ viewport })
  }

  dropLayer(): void {
    const layer = this.#layer
    if (!layer || isInSelection(layer.div)) return
    this.#layer = undefined
    layer.cancel()
    layer.div.remove()
    this.#container.append(this.#block)
  }
}
