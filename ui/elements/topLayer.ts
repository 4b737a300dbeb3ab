import type { ReservedKey } from '../../messages/windows/windows.ts'

/**
 * Menus, modal dialogs and notices lie in the browser's top layer, above the page views. While a modal dialog is
 * open everything outside it is dead to keys and clicks, so whatever opens above it has to be put inside it.
 */
export function topHost(): HTMLElement {
  return [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1) ?? document.body
}

/** The menu or modal dialog that has the keyboard to itself. */
export const keyHolder = (): Element | undefined =>
  [...document.querySelectorAll('dialog:modal, .menu-layer')].at(-1)

/**
 * Menus and modal dialogs have the keyboard to themselves, also for the keys that reach neither them nor a page. Gives
 * whether one has taken the press.
 */
export function takeReservedKey({ key, alt, shift, control, meta }: ReservedKey): boolean {
  const holder = keyHolder()
  if (!holder || holder.matches('.menu-layer')) return holder !== undefined
  // A dialog may have a use of its own for the key.
  const held = { altKey: alt, shiftKey: shift, ctrlKey: control, metaKey: meta }
  const event = new KeyboardEvent('keydown', { key, ...held, bubbles: true, cancelable: true })
  document.activeElement?.dispatchEvent(event)
  return true
}

/** How long the engine takes to move the keyboard to a page; before that it can't be taken back. */
export const FOCUS_SETTLES = 30

/** Remembers which element has the focus (a page view too); the result gives the focus back. */
export function rememberFocus(): () => void {
  const focused = document.activeElement
  const isText = focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement
  const [start, end] = isText ? [focused.selectionStart, focused.selectionEnd] : []
  return () => {
    if (!(focused instanceof HTMLElement) || !focused.isConnected) return
    const isBack = focused === document.activeElement
    focused.focus({ preventScroll: true })
    // After Escape the engine has done so by itself, but without the caret: the field would take no letters.
    if (isBack && isText && typeof start === 'number') focused.setSelectionRange(start, end ?? start)
  }
}

/** A press on the interface takes the keys from the page, also where that goes on counting as the focused element. */
export function giveKeysBack(focusPage: () => void): void {
  const { activeElement } = document
  const isInInterface = activeElement !== document.body && !corvellaWindow.isPage(activeElement)
  if (isInInterface) return
  ;(activeElement as HTMLElement).blur()
  focusPage()
}

const editingKeys = /^(?:[acvxyz]|Arrow\w+|Home|End|Backspace|Delete|Insert|Enter)$/i

/**
 * Keeps a key press inside an open dialog: the window's shortcuts do not act, and neither do the engine's own,
 * which could close or reload the window. Typing and text editing go on.
 */
export function keepKey(event: KeyboardEvent): void {
  event.stopPropagation()
  if (event.getModifierState('AltGraph')) return
  const isCommand = event.ctrlKey || event.metaKey || /^F\d+$/.test(event.key)
  if (isCommand && !editingKeys.test(event.key)) event.preventDefault()
}
