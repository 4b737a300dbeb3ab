import { EXTENSION_SANDBOX } from '../../messages/extensions.ts'
import { isGuest } from './controlledFrame.ts'

/** A frame that lies on a guest and goes where it goes. */
export interface Cover {
  /** Whether the user, or the interface for them, has gone to the page: it can take the keyboard by itself at any time. */
  isInUse: boolean
  focus(): void
  /** Takes the guest's place and visibility. */
  follow(): void
  remove(): void
}

/** `refuseQuestions` ends what the page asks, which the engine shows on top of the whole window. */
export function coverGuest(
  guest: HTMLElement,
  page: { url: string; name: string },
  refuseQuestions: () => Promise<void>,
): Cover {
  const frame = document.createElement('iframe')
  Object.assign(frame, { sandbox: EXTENSION_SANDBOX, name: page.name, src: page.url })
  const onFocus = ({ target }: Event) => {
    cover.isInUse = target === frame
  }
  // No event tells of the focus that this key moves into a frame.
  const onKey = ({ key }: KeyboardEvent) => {
    cover.isInUse ||= key === 'Tab'
  }
  document.addEventListener('focusin', onFocus)
  document.addEventListener('keydown', onKey)
  // The page comes in a process of its own, to which the keyboard does not follow.
  frame.addEventListener('load', () => document.activeElement === frame && cover.focus())
  const cover: Cover = {
    isInUse: false,
    focus() {
      const { activeElement } = document
      cover.isInUse = true
      if (!isGuest(activeElement)) {
        frame.blur()
        frame.focus()
        return
      }
      // From a guest the keyboard gets to a frame only by way of the window.
      activeElement.blur()
      const onArrival = () => cover.isInUse && document.activeElement === document.body && cover.focus()
      addEventListener('focus', onArrival, { once: true })
      window.focus()
    },
    follow() {
      const wasShown = frame.style.visibility === ''
      frame.style.cssText = `${guest.style.cssText};background:Canvas`
      if (frame.style.visibility === '') return
      cover.isInUse = false
      if (wasShown) refuseQuestions()
    },
    remove() {
      const hadFocus = document.activeElement === frame
      document.removeEventListener('focusin', onFocus)
      document.removeEventListener('keydown', onKey)
      frame.style.visibility = 'hidden'
      refuseQuestions().finally(() => frame.remove())
      guest.inert = false
      if (hadFocus) guest.focus()
    },
  }
  const hadFocus = document.activeElement === guest
  guest.after(frame)
  cover.follow()
  if (hadFocus) cover.focus()
  guest.inert = true
  return cover
}
