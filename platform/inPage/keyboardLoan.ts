import { holdKey, isOwnKey } from '../shared/heldKeys.ts'
import { focusedElement, rememberFocus } from './frameFocus.ts'
import { receive, send } from './line.ts'
import type { UserInFrame } from './wire.ts'

/** A menu that fades gives the focus back only then. */
const CONSEQUENCES_LIMIT = 1000

const programsKeys = new WeakSet<KeyboardEvent>()

/** It was sent to this page, and means nothing for the interface. */
export const isProgramsKey = (event: KeyboardEvent): boolean => programsKeys.has(event)

/** Keys that were pressed until then are held, also those that a busy page gets to only later. */
let heldUntil = 0

/** Whether it comes of the program's own input. */
export const isProgramsDoing = ({ timeStamp }: Event): boolean => timeStamp <= heldUntil

/**
 * While the program borrows the keyboard for this page, what the user types is meant for another place. When that is in
 * the page too, each of the two finds the focus where they had it.
 */
export function holdKeysDuringLoans(): void {
  let ownKey: string | undefined
  /** The program's own key passes once on its way down, and once on its way up. */
  let passes = new Set<string>()
  /** Where the user last pressed a key, or put the caret into a field. */
  let usersPlace: HTMLElement | undefined
  let isInUse = false
  let giveToUser: (() => void) | undefined
  /** The program's next input is meant for what its last one has focused. */
  let giveToProgram = window === window.top ? rememberFocus() : undefined
  let lastReturn = Number.NEGATIVE_INFINITY
  let isPressing = false
  // Ahead of what hides the loss.
  addEventListener('blur', onLoss, true)
  const loseUnnoticed = hideLosses()

  receive('loanBegins', ({ key }): UserInFrame => {
    heldUntil = Number.POSITIVE_INFINITY
    ownKey = key
    passes = new Set(['keydown', 'keyup'])
    const focused = focusedElement()
    // A dialog of the page keeps the focus from the user's field.
    const isWaiting = giveToUser !== undefined && !focused
    const hasFocus = document.hasFocus() && (isWaiting || focused === usersPlace)
    // However long they think about the next word.
    const isTyping = hasFocus && isInUse
    if (!isTyping) giveToUser = undefined
    else if (!isWaiting) giveToUser = rememberFocus()
    return { hasFocus, isTyping }
  })
  receive('giveToProgram', () => {
    if (giveToUser) loseUnnoticed(focusedElement())
    giveToProgram?.()
  })
  // Where the user types, a key that comes late is in its place again.
  const endHolding = () => {
    heldUntil = giveToUser ? 0 : performance.now()
  }
  receive('loanEnds', ({ isShared }) => {
    if (!isShared) endHolding()
    giveToProgram = window === window.top || document.hasFocus() ? rememberFocus() : undefined
  })
  receive('giveToUser', () => {
    if (document.hasFocus()) loseUnnoticed(focusedElement())
    // The user's next key must not press what a click has focused.
    giveToUser?.()
    endHolding()
    lastReturn = performance.now()
  })

  /** Where the page moves the focus by itself, it is a consequence of the program's input. */
  function onLoss(event: FocusEvent): void {
    const isLate = event.timeStamp - lastReturn < CONSEQUENCES_LIMIT
    const isUsers = event.composedPath()[0] === usersPlace
    if (!event.isTrusted || !event.relatedTarget || !isUsers || !isLate) return
    if (isPressing || isProgramsDoing(event)) return
    const takeBack = rememberFocus(usersPlace)
    loseUnnoticed(usersPlace)
    heldUntil = Number.POSITIVE_INFINITY
    queueMicrotask(() => {
      giveToProgram = rememberFocus()
      loseUnnoticed(focusedElement())
      takeBack()
      endHolding()
    })
  }
  for (const type of ['keydown', 'keypress', 'pointerdown', 'pointerup']) {
    addEventListener(
      type,
      () => {
        isPressing = true
        setTimeout(() => {
          isPressing = false
        })
      },
      true,
    )
  }

  function noteUse(): void {
    usersPlace = focusedElement()
    isInUse = true
  }

  function onKey(event: KeyboardEvent): void {
    if (!event.isTrusted) return
    if (!isProgramsDoing(event)) {
      noteUse()
      return
    }
    if (isOwnKey(event.key, ownKey) && passes.delete(event.type)) {
      programsKeys.add(event)
      return
    }
    const held = holdKey(event)
    if (held) send({ type: 'heldKey', held })
  }
  addEventListener('keydown', onKey, true)
  addEventListener('keyup', onKey, true)
  addEventListener(
    'pointerup',
    event => {
      if (!event.isTrusted || isProgramsDoing(event)) return
      if (focusedElement()?.matches('input, textarea, [contenteditable]')) noteUse()
      else giveToUser = undefined
    },
    true,
  )
}

/**
 * Two work in the page, and it has only one focus: menus would close, and fields take leave, each time that it changes
 * hands. The result has an element lose it without the page's knowledge, until it has it back or the user moves on.
 */
function hideLosses(): (element: HTMLElement | undefined) => void {
  const unaware = new Set<EventTarget>()

  function onChange(event: FocusEvent): void {
    const [target] = event.composedPath()
    if (!event.isTrusted || !target || target === window) return
    if (unaware.has(target)) {
      event.stopImmediatePropagation()
      if (event.type === 'focusin') unaware.delete(target)
    } else if (!isProgramsDoing(event)) {
      for (const element of unaware) {
        unaware.delete(element)
        element.dispatchEvent(new FocusEvent('blur', { composed: true }))
        element.dispatchEvent(new FocusEvent('focusout', { bubbles: true, composed: true }))
      }
    }
  }
  for (const type of ['blur', 'focusout', 'focus', 'focusin'] as const) addEventListener(type, onChange, true)
  return element => element && unaware.add(element)
}
