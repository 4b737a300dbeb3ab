import { type ControlledFrame, GUEST_TAG, isGuest } from './controlledFrame.ts'

/** How long the engine takes to move the keyboard to a page; before that it can't be taken back. */
const FOCUS_SETTLES = 30

/**
 * The engine's word that a guest has the keyboard can cross the window's own, that a menu, a dialog or a field has taken
 * it since, and win. So can a press that a busy page gets to late. This returns the keyboard, and tells so first. The
 * result is to be called when a guest is given it on purpose, which the user may have done some ms ago.
 */
export function keepFocusFromLateGuests(onReturn: (owner: HTMLElement) => void): (age?: number) => void {
  /** What has taken the keyboard last. */
  let owner: HTMLElement | undefined
  let ownedSince = 0
  /** Until this is there, the engine may still act on what came before. */
  let answer: Promise<unknown> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  /** The engine answers in the order in which it moves the focus, also for a page that hangs. */
  async function expectLateMoves(): Promise<void> {
    const asked = document
      .querySelector<ControlledFrame>(GUEST_TAG)
      ?.getZoom()
      .catch(() => {})
    answer = asked
    await asked
    if (answer === asked) answer = undefined
  }

  function returnSoon(): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      if (!owner || !isGuest(document.activeElement)) return
      onReturn(owner)
      owner.focus({ preventScroll: true })
    }, FOCUS_SETTLES)
  }

  addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement) || isGuest(target)) return
    owner = target
    ownedSince = performance.now()
    expectLateMoves()
  })
  addEventListener('blur', () => {
    if (answer && isGuest(document.activeElement)) returnSoon()
  })

  return (age = 0) => {
    if (performance.now() - age > ownedSince) {
      owner = undefined
      return
    }
    expectLateMoves()
    returnSoon()
  }
}
