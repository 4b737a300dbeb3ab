import type { Params } from './rules.ts'

/** The element that a client is about to click. */
interface Target {
  objectId: unknown
  isGivenUp: boolean
  isMissed: boolean
}

/**
 * A click can wait for the user's pause until its client has given it up. No call says so, but the client then lets go of
 * the element, whose place it has asked for just before.
 */
export class ClickTarget {
  #present: Target | undefined

  /** To be told of each of the client's calls in the page. */
  note(method: string, { objectId }: Params): void {
    if (method === 'DOM.getContentQuads') this.#present = { objectId, isGivenUp: false, isMissed: false }
    if (method !== 'Runtime.releaseObject' || objectId !== this.#present?.objectId) return
    this.#present!.isGivenUp = true
    this.#present = undefined
  }

  /** For the mouse input that comes in now. The result fails once that is not to be sent any more. */
  take(): (type: string) => void {
    const target = this.#present
    return type => {
      if (!target) return
      // What was not pressed is not let go either.
      if (type === 'mousePressed') target.isMissed = target.isGivenUp
      if (target.isMissed) throw new Error('The client has given up this input')
    }
  }
}
