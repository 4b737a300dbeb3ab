import { holdKey, isOwnKey } from '../shared/heldKeys.ts'
import { focusedElement, hasFocusItself, rememberFocus } from './frameFocus.ts'
import { receive, send } from './line.ts'
import type { UserInFrame } from './wire.ts'

/** A menu that fades gives the focus back only then. */
const CONSEQUENCES_LIMIT = 1000

/** The focus goes from one process to another by way of a third. */
const LOSS_LIMIT = 200
const LOSS_POLL = 4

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
  const loseUnnoticed = hideLosses(isConsequence)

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
  receive('giveToUser', async () => {
    if (document.hasFocus()) loseUnnoticed(focusedElement())
    // The user's next key must not press what a click has focused.
    giveToUser?.()
    // A frame of another site gets the keys a moment later than this one is told.
    for (let waited = 0; !giveToUser && hasFocusItself() && waited < LOSS_LIMIT; waited += LOSS_POLL)
      await new Promise(resolve => setTimeout(resolve, LOSS_POLL))
    endHolding()
    lastReturn = performance.now()
  })

  /** Whether the page has moved the focus by itself, which is late for the program's input and no press of the user. */
  function isConsequence(event: Event): boolean {
    const isLate = event.timeStamp - lastReturn < CONSEQUENCES_LIMIT
    return isLate && !isPressing && !isProgramsDoing(event) && event.composedPath()[0] === usersPlace
  }

  function onLoss(event: FocusEvent): void {
    if (!event.isTrusted || !event.relatedTarget || !isConsequence(event)) return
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
function hideLosses(isConsequence: (event: Event) => boolean): (element: HTMLElement | undefined) => void {
  const unaware = new Set<EventTarget>()
  /** The engine tells of a changed text only once. */
  const untold = new Set<EventTarget>()

  function tellChange(field: EventTarget): void {
    if (untold.delete(field)) field.dispatchEvent(new Event('change', { bubbles: true }))
  }

  function onChange(event: Event): void {
    const [target] = event.composedPath()
    if (!event.isTrusted || !target || target === window) return
    const isHidden = unaware.has(target) || (event.type === 'change' && isConsequence(event))
    if (isHidden) event.stopImmediatePropagation()
    if (event.type === 'change') {
      if (isHidden) untold.add(target)
      else untold.delete(target)
    } else if (isHidden) {
      if (event.type === 'focusin') unaware.delete(target)
    } else {
      if (event.type === 'blur') tellChange(target)
      if (isProgramsDoing(event)) return
      for (const element of unaware) {
        unaware.delete(element)
        tellChange(element)
        element.dispatchEvent(new FocusEvent('blur', { composed: true }))
        element.dispatchEvent(new FocusEvent('focusout', { bubbles: true, composed: true }))
      }
    }
  }
  for (const type of ['change', 'blur', 'focusout', 'focus', 'focusin'])
    addEventListener(type, onChange, true)
  return element => element && unaware.add(element)
}
