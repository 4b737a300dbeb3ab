import { holdKey, isOwnKey } from '../shared/heldKeys.ts'
import { focusedElement, rememberFocus } from './frameFocus.ts'
import { receive, send } from './line.ts'

/** After a longer pause the user has looked up, and sees where the focus is. */
const TYPING_IS_OVER = 10_000

const programsKeys = new WeakSet<KeyboardEvent>()

/** It was sent to this page, and means nothing for the interface. */
export const isProgramsKey = (event: KeyboardEvent): boolean => programsKeys.has(event)

/** While the program borrows the keyboard for this page, what the user types is meant for another place. */
export function holdKeysDuringLoans(): void {
  /** Keys that were pressed until then are held, also those that a busy page gets to only later. */
  let until = 0
  let ownKey: string | undefined
  /** The program's own key passes once on its way down, and once on its way up. */
  let passes = new Set<string>()
  /** Where the user last pressed a key, or put the caret into a field. */
  let usersPlace: HTMLElement | undefined
  let lastUse = Number.NEGATIVE_INFINITY
  let giveToUser: (() => void) | undefined
  /** The program's next key is meant for what its input has focused. */
  let giveToProgram: (() => void) | undefined

  receive('loanBegins', ({ key }) => {
    until = Number.POSITIVE_INFINITY
    ownKey = key
    passes = new Set(['keydown', 'keyup'])
    const isUsers = document.hasFocus() && focusedElement() === usersPlace
    giveToUser = isUsers && performance.now() - lastUse < TYPING_IS_OVER ? rememberFocus() : undefined
    if (key !== undefined && isUsers) giveToProgram?.()
  })
  receive('loanEnds', () => {
    // Where the user types, a key that comes late is in its place again.
    until = giveToUser ? 0 : performance.now()
    giveToProgram = rememberFocus()
    // The user's next key must not press what a click has focused.
    giveToUser?.()
  })

  function noteUse({ timeStamp }: Event): void {
    usersPlace = focusedElement()
    lastUse = timeStamp
  }

  function onKey(event: KeyboardEvent): void {
    if (!event.isTrusted) return
    if (event.timeStamp > until) {
      noteUse(event)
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
      const isInField = focusedElement()?.matches('input, textarea, [contenteditable]')
      if (event.isTrusted && event.timeStamp > until && isInField) noteUse(event)
    },
    true,
  )
}
