import { holdKey, isOwnKey } from '../shared/heldKeys.ts'
import { receive, send } from './line.ts'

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

  receive('loanBegins', ({ key }) => {
    until = Number.POSITIVE_INFINITY
    ownKey = key
    passes = new Set(['keydown', 'keyup'])
  })
  receive('loanEnds', () => {
    until = performance.now()
  })

  function onKey(event: KeyboardEvent): void {
    if (!event.isTrusted || event.timeStamp > until) return
    if (isOwnKey(event.key, ownKey) && passes.delete(event.type)) {
      programsKeys.add(event)
      return
    }
    const held = holdKey(event)
    if (held) send({ type: 'heldKey', held })
  }
  addEventListener('keydown', onKey, true)
  addEventListener('keyup', onKey, true)
}
