import { openDialog } from '../elements/dialog.ts'
import { tabStops } from '../elements/focusTrap.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make, plainButton } from '../elements/make.ts'
import { webviews } from '../webviews/webviews.ts'
import { closePopover } from './popover.ts'

export interface OverlayOptions {
  id: string
  title: string
  icon?: IconName
  sub?: string
  /** For tables and lists. */
  wide?: boolean
  /** In pixels, where neither of the usual widths will do. */
  width?: number
  /** For screen readers; else "Close" and the title. */
  closeLabel?: string
  /** Of the card; "is-tall" for one in which only a part of the content scrolls. */
  className?: string
  /** While this holds, a press beside the overlay does not close it. */
  staysOpen?(): boolean
  /** Called at every close, when the content is gone. */
  onClose?(): void
}

/** A dialog that stays open while its owner draws one content after another into it. */
export interface HouseOverlay {
  /** Empty at every opening. */
  readonly body: HTMLElement
  readonly closeButton: HTMLButtonElement
  /** The owner waits for something: the user can't close the overlay meanwhile. */
  busy: boolean
  /** Takes back the question that the owner has put; Escape does this first. */
  confirming: (() => void) | undefined
  isOpen(): boolean
  show(): void
  /** For one that leads from one view to another. */
  setTitle(title: string): void
  close(): void
  /** Puts the focus on the element with `data-autofocus`, else on the first control. */
  focusFirst(): void
}

let opened: HouseOverlay | undefined

/** Closes whichever overlay or popover is open, also one that is busy: there is never more than one. */
export function closeAll(): void {
  closePopover()
  opened?.close()
}

function drawCloseButton({ title, closeLabel }: OverlayOptions, close: () => void): HTMLButtonElement {
  const button = plainButton('icon-button house-close', close, icon('carbon:close'))
  button.title = 'Close (Esc)'
  button.ariaLabel = closeLabel ?? `Close ${title.toLowerCase()}`
  return button
}

/** A press on a dialog's backdrop has the dialog itself as its target. */
export const isBeside = ({ clientX, clientY }: MouseEvent, box: DOMRect): boolean =>
  clientX < box.left || clientX > box.right || clientY < box.top || clientY > box.bottom

export function makeOverlay(options: OverlayOptions): HouseOverlay {
  const body = make('div', 'house-body')
  let answer: (() => void) | undefined

  const closeUnlessBusy = () => {
    if (!overlay.busy) overlay.close()
  }
  const closeButton = drawCloseButton(options, closeUnlessBusy)

  function draw(panel: HTMLElement): void {
    panel.id = options.id
    if (options.icon) panel.querySelector('.dialog-title')?.prepend(icon(options.icon))
    panel.prepend(closeButton)
    panel.append(body)
    // The engine can close a dialog by itself.
    panel.addEventListener('close', overlay.close)
    panel.addEventListener('mousedown', event => {
      if (event.target !== panel || options.staysOpen?.()) return
      if (!isBeside(event, panel.getBoundingClientRect())) return
      // The press would take the focus from where closing has put it.
      event.preventDefault()
      closeUnlessBusy()
    })
    panel.addEventListener('keydown', event => {
      // An open list of choices has the key to itself.
      if (event.key !== 'Escape' || panel.querySelector('select:open')) return
      event.preventDefault()
      if (overlay.confirming) overlay.confirming()
      else closeUnlessBusy()
    })
  }

  const overlay: HouseOverlay = {
    body,
    closeButton,
    busy: false,
    confirming: undefined,
    isOpen: () => opened === overlay,

    show() {
      if (overlay.isOpen()) return
      closeAll()
      opened = overlay
      openDialog<void>({
        title: options.title,
        description: options.sub,
        width: options.width ?? (options.wide ? 720 : 560),
        className: `house-overlay ${options.className ?? ''}`,
        dismissed: undefined,
        draw(panel, close) {
          draw(panel)
          answer = close
        },
      })
    },

    setTitle(title) {
      body.parentElement!.querySelector('.dialog-title')!.lastChild!.nodeValue = title
    },

    close() {
      if (!overlay.isOpen()) return
      opened = undefined
      answer?.()
      body.replaceChildren()
      overlay.busy = false
      overlay.confirming = undefined
      options.onClose?.()
      webviews.focusUnlessTaken()
    },

    focusFirst() {
      const stops = tabStops(body)
      // Without a control the keys still have to come here.
      const first = stops.find(stop => 'autofocus' in stop.dataset) ?? stops[0] ?? body.closest('dialog')
      first?.focus()
    },
  }
  return overlay
}
