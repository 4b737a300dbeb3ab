import { isGuest } from './controlledFrame.ts'

/** For how long the engine may still act on the wish of a guest's element. */
const REQUEST_LINGERS = 500
/** How long the engine takes to move the keyboard to a page; before that it can't be taken back. */
const FOCUS_SETTLES = 30

/**
 * A guest's element that is focused asks the engine for the keyboard, also when the window as a whole gets it back, and
 * a busy page does so for a press long after it. The guest gets it only afterwards, and takes it from the menu, the
 * dialog or the field that has opened meanwhile. This returns it there, and tells so first. The result is to be called
 * when a guest is given the keyboard on purpose, which the user may have done some ms ago.
 */
export function keepFocusFromLateGuests(onReturn: (owner: HTMLElement) => void): (age?: number) => void {
  let requested = Number.NEGATIVE_INFINITY
  /** What has taken the keyboard since. */
  let owner: HTMLElement | undefined
  let ownedSince = 0
  let isAway = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const isRequested = () => performance.now() - requested < REQUEST_LINGERS

  function onRequest(): void {
    requested = performance.now()
    owner = undefined
  }

  function returnSoon(): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      if (!owner || !isRequested() || !isGuest(document.activeElement)) return
      onReturn(owner)
      owner.focus({ preventScroll: true })
    }, FOCUS_SETTLES)
  }

  addEventListener('focus', () => {
    isAway = false
    if (isGuest(document.activeElement)) onRequest()
  })
  addEventListener('focusin', ({ target }) => {
    if (isGuest(target)) {
      // Without the window's focus it is the engine that moves it there.
      if (isAway && owner) returnSoon()
      else onRequest()
    } else if (target instanceof HTMLElement && isRequested()) {
      owner = target
      ownedSince = performance.now()
    }
  })
  addEventListener('blur', () => {
    isAway = true
    if (owner) returnSoon()
    else if (isGuest(document.activeElement)) onRequest()
  })

  return (age = 0) => {
    if (performance.now() - age > ownedSince) {
      owner = undefined
      return
    }
    requested = performance.now()
    returnSoon()
  }
}
