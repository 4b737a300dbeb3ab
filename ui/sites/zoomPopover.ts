import { isSameFactor } from '../../messages/sites/zoom.ts'
import { focusKey, iconButton, textButton } from '../elements/dialogParts.ts'
import { make } from '../elements/make.ts'
import { LARGEST, SMALLEST, webviewGestures } from '../page/webviewGestures.ts'
import { makePopover, type Popover } from '../windows/popover.ts'
import type { ShownZoom } from './siteZoom.ts'

/** Steps and resets the zoom, under the magnifier. */
export function makeZoomPopover(anchor: HTMLElement, shown: () => ShownZoom | undefined): Popover {
  // It outlasts the drawings, or a screen reader would not tell its changes.
  const value = make('span', 'corv-zoom-value')
  value.role = 'status'

  function draw(): Node[] {
    const zoom = shown()
    if (!zoom) return []
    const { tabId, factor, percentage, site } = zoom
    const { zoomWebviewIn, zoomWebviewOut, resetWebviewZoom } = webviewGestures
    const out = iconButton(
      'out',
      'carbon:subtract',
      'Zoom out',
      () => zoomWebviewOut(tabId),
      'Zoom out (Ctrl+-)',
    )
    const zoomIn = iconButton('in', 'carbon:add', 'Zoom in', () => zoomWebviewIn(tabId), 'Zoom in (Ctrl++)')
    out.disabled = factor < SMALLEST || isSameFactor(factor, SMALLEST)
    zoomIn.disabled = factor > LARGEST || isSameFactor(factor, LARGEST)
    const reset = textButton('reset', 'Reset', () => {
      resetWebviewZoom(tabId)
      popover.dismiss()
    })
    reset.title = 'Back to 100% (Ctrl+0)'
    reset.ariaLabel = 'Reset zoom to 100%'
    value.textContent = percentage
    value.ariaLabel = `Zoom level ${percentage}`
    const note = site
      ? `Remembered for every page on ${site}.`
      : 'Private tab: this zoom level is not remembered.'
    return [
      make('div', 'corv-zoom-row', out, value, zoomIn, reset),
      make('p', 'corv-sd-note corv-zoom-note', note),
    ]
  }

  const popover = makePopover({ anchor, label: 'Zoom', className: 'corv-zoom-pop', draw })
  const { element } = popover
  element.id = 'corv-zoom-pop'

  return {
    ...popover,
    toggle() {
      popover.toggle()
      if (popover.isOpen()) focusKey(element, 'in')
    },
    redraw() {
      popover.redraw()
      // The button that had the focus has reached its limit.
      if (document.activeElement === element) focusKey(element, 'reset')
    },
  }
}
