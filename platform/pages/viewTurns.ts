import type { Session } from '../protocol/session.ts'

const turns = new WeakMap<Session, Promise<unknown>>()

/**
 * For pictures and changes of the device. The engine shifts a page's view for a picture and then puts back what it had
 * found: of two that overlap, the second would leave the page shifted for good.
 */
export function inViewTurn<Value>(session: Session, work: () => Promise<Value>): Promise<Value> {
  const done = (turns.get(session) ?? Promise.resolve()).then(work)
  turns.set(
    session,
    done.then(
      () => {},
      () => {},
    ),
  )
  return done
}
