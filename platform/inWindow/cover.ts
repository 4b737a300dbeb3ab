import { extensionFrame } from '../../messages/extensions.ts'
import { isGuest } from './controlledFrame.ts'
import type { CoverPage } from './guestWire.ts'
import { FOCUS_SETTLES } from './lateFocus.ts'

/** A frame that lies on a guest and goes where it goes. */
export interface Cover {
  readonly frame: HTMLElement
  focus(): void
  /** Takes the guest's place, visibility and zoom. */
  follow(): void
  remove(): void
}

const PLACE = ['left', 'top', 'width', 'height'] as const

/** `refuseQuestions` ends what the page asks, which the engine shows on top of the whole window. */
export function coverGuest(
  guest: HTMLElement,
  page: CoverPage,
  refuseQuestions: () => Promise<void>,
  zoom: () => number,
): Cover {
  const frame = document.createElement('iframe')
  Object.assign(frame, { ...extensionFrame(page.readsClipboard), name: page.name, src: page.url })
  // The page comes in a process of its own, to which the keyboard does not follow.
  frame.addEventListener('load', () => {
    if (document.activeElement !== frame) return
    frame.blur()
    frame.focus()
  })
  const cover: Cover = {
    frame,
    focus() {
      const { activeElement } = document
      // Once more it would close a list that is open in the page.
      if (activeElement === frame) return
      if (!isGuest(activeElement)) return frame.focus()
      // From a guest the keyboard gets to a frame only by way of the window.
      activeElement.blur()
      // After a press in the page the window can have it already.
      if (document.hasFocus()) return frame.focus()
      const isWanted = () =>
        document.activeElement === document.body && frame.checkVisibility({ visibilityProperty: true })
      const onArrival = () => isWanted() && cover.focus()
      addEventListener('focus', onArrival, { once: true })
      window.focus()
    },
    follow() {
      const wasShown = frame.style.visibility === ''
      frame.style.cssText = `${guest.style.cssText};background:Canvas;zoom:${zoom()}`
      // The zoom is also that of the frame's own lengths.
      for (const length of PLACE) frame.style[length] = `calc(${guest.style[length]} / ${zoom()})`
      if (wasShown && frame.style.visibility !== '') refuseQuestions()
    },
    remove() {
      clearTimeout(takeover)
      const hadFocus = document.activeElement === frame
      frame.style.visibility = 'hidden'
      refuseQuestions().finally(() => frame.remove())
      guest.inert = false
      if (hadFocus) guest.focus()
    },
  }
  guest.after(frame)
  cover.follow()
  // When a page is loaded anew, the guest has just got the keyboard from the cover before.
  const takeover = setTimeout(
    () => {
      if (document.activeElement === guest) cover.focus()
      guest.inert = true
    },
    document.activeElement === guest ? FOCUS_SETTLES : 0,
  )
  return cover
}
