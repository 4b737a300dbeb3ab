import { timeOf } from '../shared/engineKeys.ts'
import { type ControlledFrame, GUEST_TAG, isPage } from './controlledFrame.ts'
import { hasProgramKeyboard } from './keyboardLoan.ts'

/** How long the engine takes to move the keyboard to a page; before that it can't be taken back. */
export const FOCUS_SETTLES = 30

/** Between two that the engine has got at once. */
const KEYS_COME_WITHIN = 30

/** When the user last pressed a key or a button for the interface, in ms since 1970 like all times here. */
let usedAt = 0

/** Whether something has come after a time. Once the computer's clock was set back, a time to come says nothing. */
export const isLater = (at: number, than: number): boolean => at > than && at <= Date.now()

/** To be told of a key for the interface that went elsewhere: a busy page is late to pass it on. */
export function noteUse(at: number): void {
  if (!isLater(usedAt, at)) usedAt = at
}

/** Whether the user has turned to the interface since they pressed in a page at this time. */
export const isOvertaken = (pressedAt: number): boolean => isLater(usedAt, pressedAt)

/** Who was given the keyboard last, and when that was asked for; nobody where it is kept from the guests. */
let claim = { by: '', at: 0 }

/** False for a guest that comes late to it: another was given the keyboard after this one had asked. */
export function claimKeyboard(by: string, asked: number): boolean {
  const at = Math.min(asked, Date.now())
  if (isLater(claim.at, at)) return by === claim.by
  claim = { by, at }
  return true
}

/** Takes the keyboard from the guest that has it, or is still to get it for what was done before. */
export function keepKeyboard(): void {
  claimKeyboard('', Date.now())
  const { activeElement } = document
  if (!isPage(activeElement)) return
  activeElement.blur()
  window.focus()
}

/** The engine answers in the order in which it moves the focus, also for a page that hangs. */
const whenFocusHasMoved = () =>
  document
    .querySelector<ControlledFrame>(GUEST_TAG)
    ?.getZoom()
    .catch(() => {})

/** Settles when what the user types comes to the interface. */
export async function keyboardComes(): Promise<void> {
  while (isPage(document.activeElement))
    await new Promise(resolve => addEventListener('focusout', resolve, { once: true }))
  await whenFocusHasMoved()
}

/** Settles when no more keys come that the engine had before. */
export const keysHaveCome = () =>
  new Promise<void>(resolve => {
    let timer = setTimeout(end, KEYS_COME_WITHIN)
    function end(): void {
      removeEventListener('keydown', waitOn, true)
      resolve()
    }
    function waitOn(): void {
      clearTimeout(timer)
      timer = setTimeout(end, KEYS_COME_WITHIN)
    }
    addEventListener('keydown', waitOn, true)
  })

/**
 * For some seconds after a key or a press in an extension's page the engine lets it take the keyboard, also from where the
 * user has gone since. To pass on any right uses that up.
 */
export function endRightsOf(left: unknown): void {
  const anyRight = { targetOrigin: origin, delegate: 'fullscreen' }
  if (left instanceof HTMLIFrameElement && navigator.userActivation.isActive) postMessage(null, anyRight)
}

/** While one is open, no guest can be used. */
const modalDialog = () => [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1)

/**
 * The engine's word that a guest has the keyboard can cross the window's own, that a menu, a dialog or a field has taken
 * it since, and win. So can a press that a busy page gets to late. This returns the keyboard, and tells so first.
 */
export function keepFocusFromLateGuests(
  onTaken: (owner: HTMLElement) => void,
  onReturn: (owner: HTMLElement) => void,
) {
  /** What has taken the keyboard last. */
  let owner: HTMLElement | undefined
  /** Until this is there, the engine may still act on what came before. */
  let answer: Promise<unknown> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  async function expectLateMoves(): Promise<void> {
    const asked = whenFocusHasMoved()
    answer = asked
    await asked
    if (answer !== asked) return
    answer = undefined
    // No event tells of a move while the window is still getting the keyboard.
    if (isLost(true)) returnSoon(true)
  }

  /** From a guest that is hidden or beneath a modal dialog the engine takes the keyboard at once, and gives it to nobody. */
  const isLost = (canBeWithNobody: boolean) =>
    !hasProgramKeyboard() &&
    (isPage(document.activeElement) || (canBeWithNobody && document.activeElement === document.body))

  function returnSoon(isUntold = false): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const dialog = modalDialog()
      const rightful = ownerInDialog(dialog) ?? owner
      if (!rightful || !isLost(isUntold || dialog !== undefined)) return
      onReturn(rightful)
      rightful.focus({ preventScroll: true })
    }, FOCUS_SETTLES)
  }

  /** A dialog that opens while the window is still getting the keyboard has the focus without a word of it. */
  function ownerInDialog(dialog: HTMLElement | undefined): HTMLElement | undefined {
    if (!dialog || (owner && dialog.contains(owner))) return undefined
    return dialog.querySelector<HTMLElement>('[autofocus]') ?? dialog
  }

  function takes(element: EventTarget | null): void {
    if (!(element instanceof HTMLElement) || isPage(element)) return
    owner = element
    onTaken(element)
    expectLateMoves()
  }

  /** The engine can be asked where the keyboard is only once a script has moved the focus, not at its event. */
  let isMoving = false
  addEventListener('focusin', ({ target }) => isMoving || takes(target))
  // No event tells of this before the engine has moved the keyboard here from a guest.
  const { focus } = HTMLElement.prototype
  HTMLElement.prototype.focus = function (options) {
    isMoving = true
    focus.call(this, options)
    isMoving = false
    if (document.activeElement === this) takes(this)
  }
  addEventListener('blur', () => {
    if ((answer || modalDialog()) && isPage(document.activeElement)) returnSoon()
  })

  addEventListener('blur', ({ target }) => endRightsOf(target), true)

  for (const type of ['keydown', 'pointerdown']) addEventListener(type, event => noteUse(timeOf(event)), true)

  return {
    /** A guest is given the keyboard on purpose. */
    letGo(): void {
      owner = undefined
    },
    /** A guest takes it that should not. */
    takeBack(): void {
      expectLateMoves()
      returnSoon()
    },
  }
}
