import { trapTab } from './focusTrap.ts'
import { type IconName, icon } from './icon.ts'
import { make, plainButton } from './make.ts'
import { closeMenu } from './menu.ts'
import { keepKey, rememberFocus, topHost } from './topLayer.ts'

export interface DialogOptions<Answer> {
  /** For who may close it from elsewhere. */
  id?: string
  title?: string
  /** Read out with the title when the dialog opens. */
  description?: string
  /** In pixels; the window's width is the limit. */
  width?: number
  className?: string
  /**
   * Shows the panel inside this element and leaves the rest of the window to the user: shortcuts work, and whoever
   * asks gives the panel the focus and takes it back.
   */
  host?: HTMLElement
  /** The answer after Escape and after every other way of leaving without one. */
  dismissed: Answer
  /** Fills the panel; `answer` closes it. The element with `autofocus` gets the focus, else the first control. */
  draw(panel: HTMLElement, answer: (value: Answer) => void): void
}

let lastId = 0

/** A click beside the controls, with any button, leaves the keyboard with the one that had it, for Enter to answer. */
function keepKeyboard(dialog: HTMLElement): void {
  let holder: HTMLElement | null = null
  dialog.addEventListener('focusin', ({ target }) => {
    if (target !== dialog) holder = target as HTMLElement
  })
  const giveBack = () => {
    // A field would take the place of what was selected.
    if (document.activeElement !== dialog || !getSelection()?.isCollapsed) return
    ;(holder ?? dialog.querySelector<HTMLElement>('[autofocus]'))?.focus({ preventScroll: true })
  }
  for (const type of ['click', 'auxclick', 'scroll']) dialog.addEventListener(type, giveBack, true)
}

/**
 * Shows a panel above the window that has the keyboard and the pointer to itself until it is answered; then the
 * focus goes back to where it was.
 */
export function openDialog<Answer>(options: DialogOptions<Answer>): Promise<Answer> {
  const { host } = options
  if (!host) closeMenu()
  const restoreFocus = host ? () => {} : rememberFocus()
  const dialog = document.createElement('dialog')
  // A press on the panel itself leaves the keyboard in it.
  dialog.tabIndex = -1
  dialog.className = `dialog ${options.className ?? ''}`
  if (options.id) dialog.dataset.id = options.id
  if (options.width) dialog.style.width = `${options.width}px`
  keepKeyboard(dialog)
  dialog.addEventListener('keydown', event => {
    if (!host) keepKey(event)
    if (event.key === 'Tab') trapTab(dialog, event)
  })

  if (options.title) {
    const title = text('h2', 'dialog-title', options.title)
    dialog.setAttribute('aria-labelledby', title.id)
    dialog.append(title)
  }
  if (options.description) {
    const description = text('p', 'dialog-description', options.description)
    dialog.setAttribute(options.title ? 'aria-describedby' : 'aria-labelledby', description.id)
    dialog.append(description)
  }

  return new Promise(resolve => {
    const answer = (value: Answer) => {
      if (!dialog.isConnected) return
      dialog.remove()
      restoreFocus()
      resolve(value)
    }
    options.draw(dialog, answer)
    // Behind the panel's own keys. The engine gives Escape to the dialog that opened last, also when a page's is below.
    dialog.addEventListener('keydown', event => {
      const isTaken = event.defaultPrevented || event.isComposing || dialog.querySelector('select:open')
      if (event.key !== 'Escape' || isTaken) return
      event.preventDefault()
      // After `close` the engine gives the focus back too, and a page that gets it twice can swallow the next key.
      answer(options.dismissed)
    })
    dialog.addEventListener('close', () => answer(options.dismissed))
    if (host) {
      host.append(dialog)
      dialog.open = true
    } else {
      topHost().append(dialog)
      dialog.showModal()
      // The engine goes to the first control all the same.
      if (dialog.autofocus) dialog.focus()
    }
  })
}

export const closeDialog = (id: string): void =>
  document.querySelector<HTMLDialogElement>(`dialog[data-id="${id}"]`)?.close()

/** The row of buttons at a dialog's foot, with the one that goes ahead as the last. */
export const buttonRow = (...buttons: HTMLElement[]): HTMLElement => make('div', 'dialog-buttons', ...buttons)

export const button = (caption: string, onClick: () => void, picture?: IconName): HTMLButtonElement =>
  plainButton('button', onClick, ...(picture ? [icon(picture)] : []), caption)

function text(tag: 'h2' | 'p', className: string, content: string): HTMLElement {
  const element = make(tag, className, content)
  element.id = `dialog-text-${++lastId}`
  return element
}
