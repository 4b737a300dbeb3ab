import { EXTENSION_SANDBOX } from '../../messages/extensions.ts'
import { isGuest } from './controlledFrame.ts'

const LOOK_EVERY = 100
const FOCUS_SETTLES = 50
/** No user who writes elsewhere goes to the page sooner. But it hears late that the keyboard has gone, or opens a dialog. */
const GOES_AFTER = 300

/** A frame that lies on a guest and goes where it goes. */
export interface Cover {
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
  let lastUse: { element: HTMLElement; at: number } | undefined
  const onUse = (event: Event) => {
    const isGoing = event.target === frame || (event as KeyboardEvent).key === 'Tab'
    lastUse = isGoing ? undefined : { element: event.target as HTMLElement, at: performance.now() }
  }
  const onBlur = () => {
    const isTaken = lastUse && performance.now() - lastUse.at < GOES_AFTER
    // While the engine still moves the focus, it would come back to nobody.
    if (isTaken && document.activeElement === frame) setTimeout(() => lastUse?.element.focus())
  }
  for (const type of ['focusin', 'keydown']) document.addEventListener(type, onUse)
  window.addEventListener('blur', onBlur)
  function focus(): void {
    const { activeElement } = document
    if (!isGuest(activeElement)) {
      frame.blur()
      frame.focus()
      return
    }
    // From a guest the keyboard gets to a frame only by way of the window.
    activeElement.blur()
    window.focus()
    setTimeout(() => document.activeElement === document.body && focus(), FOCUS_SETTLES)
  }
  // The page comes in a process of its own, to which the keyboard does not follow.
  frame.addEventListener('load', () => document.activeElement === frame && focus())
  const follow = () => {
    const wasShown = frame.style.visibility === ''
    frame.style.cssText = `${guest.style.cssText};background:Canvas`
    if (wasShown && frame.style.visibility !== '') refuseQuestions()
  }
  // The engine can give the guest the keyboard long after it was asked to, and no element is told of it.
  const timer = setInterval(() => document.activeElement === guest && focus(), LOOK_EVERY)
  follow()
  guest.after(frame)
  return {
    follow,
    focus,
    remove() {
      const hadFocus = document.activeElement === frame
      clearInterval(timer)
      for (const type of ['focusin', 'keydown']) document.removeEventListener(type, onUse)
      window.removeEventListener('blur', onBlur)
      frame.style.visibility = 'hidden'
      refuseQuestions().finally(() => frame.remove())
      if (hadFocus) guest.focus()
    },
  }
}
