import { swallow } from './debug.ts'

/** The result does one piece of work after the other. */
export function createTurns(): (work: () => unknown) => void {
  let last: Promise<unknown> = Promise.resolve()
  return work => {
    last = last.then(work).catch(swallow)
  }
}
