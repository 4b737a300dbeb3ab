import { type ControlledFrame, isPage } from './controlledFrame.ts'

/** Beside a page in full screen the engine refuses a guest the focus, but not the page in it. */
export function focusGuest(guest: ControlledFrame): void {
  guest.focus({ preventScroll: true })
  const { activeElement, fullscreenElement } = document
  if (activeElement === guest || activeElement !== fullscreenElement || !isPage(activeElement)) return
  activeElement.blur()
  guest.contentWindow.focus()
}

/**
 * Beside a page in full screen the engine lets nothing be seen or have the focus, and tells nobody that it refuses it. The
 * part of the interface that asks for the focus all the same is what the user has just opened: the page leaves its
 * full screen for it.
 */
export function endFullScreenForInterface(): void {
  const { focus } = HTMLElement.prototype
  let refused: HTMLElement | undefined

  HTMLElement.prototype.focus = function (options) {
    focus.call(this, options)
    // A modal dialog lies above such a page, and gets the focus.
    const isRefused = document.fullscreenElement && document.activeElement !== this && this.checkVisibility()
    if (!isRefused || isPage(this)) return
    refused = this
    document.exitFullscreen().catch(() => {})
  }
  // The engine raises no "fullscreenchange" for a guest.
  document.addEventListener('webkitfullscreenchange', () => {
    if (document.fullscreenElement) return
    refused?.focus()
    refused = undefined
  })
}
