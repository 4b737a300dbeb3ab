import { debounce } from '../../ext/timing.ts'
import { isRightToLeft } from '../../localization/index.ts'
import { redrawKeepingFocus, tabStops, trapTab } from '../elements/focusTrap.ts'
import { make } from '../elements/make.ts'
import { placePopover } from '../elements/placement.ts'
import { rememberFocus } from '../elements/topLayer.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'

export interface PopoverOptions {
  /** The button that it hangs under. A press on it is left to the button's own click. */
  anchor: HTMLElement
  /** Its name for screen readers. */
  label: string
  className: string
  /** The side on which it is in line with the button; the end without it. */
  align?: 'start' | 'end'
  /** The whole content. Controls with a `data-key` keep the focus from one drawing to the next. */
  draw(): Node[]
  /** While this holds, it stays open when the user goes to another window. */
  staysOpen?(): boolean
  /** In place of `dismiss`. */
  onEscape?(): void
  onClose?(): void
}

/** A card under a toolbar button. It keeps Tab inside, leaves the shortcuts alone, and goes when the user turns away. */
export interface Popover {
  readonly element: HTMLElement
  isOpen(): boolean
  open(): void
  close(): void
  /** Closes it and gives the keyboard back to the one that had it before. */
  dismiss(): void
  toggle(): void
  /** Nothing happens while it is closed. */
  redraw(): void
}

/** The page that had the keyboard can get it once more, for a moment, after the press that opened the popover. */
const PRESS_SETTLES = 150
const JUST_OPENED = 2000

let opened: { popover: Popover; options: PopoverOptions; since: number; giveKeyboardBack(): void } | undefined

/** There is never more than one. */
export const closePopover = (): void => opened?.popover.close()

function rememberKeyboard(): () => void {
  if (webviews.isPage(document.activeElement)) return webviews.focus
  const restoreFocus = rememberFocus()
  return () => {
    restoreFocus()
    webviews.focusUnlessTaken()
  }
}

const focusFirst = (element: HTMLElement) => (tabStops(element)[0] ?? element).focus()

function position(): void {
  if (!opened) return
  const { element } = opened.popover
  const { anchor, align = 'end' } = opened.options
  const side = (align === 'end') === isRightToLeft() ? 'left' : 'right'
  const room = { width: innerWidth, height: innerHeight }
  const { x, y, maxHeight } = placePopover(element.offsetWidth, anchor.getBoundingClientRect(), room, side)
  Object.assign(element.style, { left: `${x}px`, top: `${y}px`, maxHeight: `${maxHeight}px` })
}

export function makePopover(options: PopoverOptions): Popover {
  const { anchor } = options
  const element = make('div', `popover ${options.className}`)
  element.role = 'dialog'
  element.ariaLabel = options.label
  element.popover = 'manual'
  // A press on the card itself leaves the keyboard in it.
  element.tabIndex = -1
  document.body.append(element)

  const popover: Popover = {
    element,
    isOpen: () => opened?.popover === popover,

    open() {
      if (popover.isOpen()) return
      closePopover()
      const giveKeyboardBack = rememberKeyboard()
      opened = { popover, options, since: performance.now(), giveKeyboardBack }
      element.replaceChildren(...options.draw())
      element.showPopover()
      position()
      anchor.ariaExpanded = 'true'
      focusFirst(element)
    },

    close() {
      if (!popover.isOpen()) return
      opened = undefined
      const hadFocus = element.contains(document.activeElement)
      element.hidePopover()
      anchor.ariaExpanded = 'false'
      if (hadFocus) (document.activeElement as HTMLElement).blur()
      options.onClose?.()
    },

    dismiss() {
      if (!popover.isOpen()) return
      const { giveKeyboardBack } = opened!
      popover.close()
      giveKeyboardBack()
    },

    toggle: () => (popover.isOpen() ? popover.dismiss() : popover.open()),

    redraw() {
      if (!popover.isOpen()) return
      const { scrollTop } = element
      redrawKeepingFocus(element, () => element.replaceChildren(...options.draw()))
      element.scrollTop = scrollTop
      position()
    },
  }
  return popover
}

function onKeyDown(event: KeyboardEvent): void {
  const popover = opened?.popover
  // A menu or a dialog above it has the keys to itself.
  if (!popover || (event.target as Element).closest('dialog, .menu-layer')) return
  if (event.key === 'Tab' && !event.ctrlKey) trapTab(popover.element, event)
  // An open list of choices has the key to itself.
  if (event.key !== 'Escape' || popover.element.querySelector('select:open')) return
  event.preventDefault()
  event.stopPropagation()
  if (opened?.options.onEscape) opened.options.onEscape()
  else popover.dismiss()
}

function closeUnlessInside(target: EventTarget | null): void {
  const isInside = (element?: Element) => element?.contains(target as Node)
  if (!isInside(opened?.popover.element) && !isInside(opened?.options.anchor)) closePopover()
}

/** A press in a page never comes here as one, and the page's word of it may be older than the popover. */
const followFocus = debounce(() => {
  if (!opened || !webviews.isPage(document.activeElement)) return
  const { popover, options, since } = opened
  // With the pointer still here, nobody has pressed in the page.
  const isPointedAt = [options.anchor, popover.element].some(element => element.matches(':hover'))
  if (isPointedAt && performance.now() - since < JUST_OPENED) focusFirst(popover.element)
  else closePopover()
}, PRESS_SETTLES)

document.addEventListener('keydown', onKeyDown, true)
document.addEventListener('mousedown', ({ target }) => closeUnlessInside(target), true)
document.addEventListener(
  'focusin',
  ({ target }) => (webviews.isPage(target) ? followFocus() : closeUnlessInside(target)),
  true,
)
addEventListener('resize', position)
addEventListener('blur', followFocus)
webviews.bindEvent('input-event', followFocus)
webviews.bindEvent('focus', followFocus)
ipc.on('blur', () => {
  // On a busy computer the keyboard's way from a page to the interface looks like the window's loss of it.
  if (!document.hasFocus() && !opened?.options.staysOpen?.()) closePopover()
})
