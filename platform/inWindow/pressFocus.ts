import { isGuest } from './controlledFrame.ts'

/** Between the window's focus and the press that brought it. */
const PRESS_FOLLOWS = 100
/** For how long the engine may still act on the element's request. */
const REQUEST_LINGERS = 500
/** How long the engine takes to move the keyboard to a page; before that it can't be taken back. */
const FOCUS_SETTLES = 30

/**
 * A press in the interface takes the keyboard from a tab's page. When the engine tells of the focus before the press,
 * the guest's element, which is the active one still, asks for it back, and gets it after the press has opened a menu
 * or a field. This returns it. The result is to be called when a page is given the keyboard on purpose.
 */
export function keepFocusWithPress(): () => void {
  let requested = Number.NEGATIVE_INFINITY
  let guardedUntil = 0
  let owner: HTMLElement | undefined

  function takeBack(): void {
    if (performance.now() < guardedUntil && isGuest(document.activeElement))
      owner?.focus({ preventScroll: true })
  }

  addEventListener('focus', () => {
    if (isGuest(document.activeElement)) requested = performance.now()
  })
  addEventListener(
    'pointerdown',
    () => {
      const now = performance.now()
      guardedUntil = now - requested < PRESS_FOLLOWS ? now + REQUEST_LINGERS : 0
      owner = undefined
    },
    true,
  )
  addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLElement && !isGuest(target)) owner = target
  })
  addEventListener('blur', () => setTimeout(takeBack, FOCUS_SETTLES))

  return () => {
    guardedUntil = 0
  }
}
