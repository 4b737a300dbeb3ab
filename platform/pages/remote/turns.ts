import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../../debug.ts'
import { withinLimit } from '../../timeLimit.ts'

/** Between the calls of one step, such as the focus of a field and its text, a client takes a few milliseconds. */
const STEP_PAUSE = 200
const PAUSE_LIMIT = 1000
/** Clients give up after 30 seconds. */
const HOLD_LIMIT = 10_000

export type ClientCall = 'script' | 'mouse' | 'text'

/**
 * Keeps apart the steps of the programs that work in one page: else one would move the caret after another has put it
 * into a field, and before that has typed. Our own tools take a turn for a whole step. A DevTools client makes its steps
 * of many small calls, and one is over when no more come.
 */
export class Turns {
  #lastTurn: Promise<unknown> = Promise.resolve()
  /** The turn that is being taken, until its end. */
  #turn: Promise<unknown> | undefined
  #hasBegun = false
  readonly #lastCalls: Record<ClientCall, number> = { script: 0, mouse: 0, text: 0 }

  take<Value>(step: () => Promise<Value>): Promise<Value> {
    const turn = this.#lastTurn.then(async () => {
      try {
        await this.#untilPause('script', 'mouse', 'text')
        this.#turn = ended
        await this.#untilPause('mouse', 'text')
        this.#hasBegun = true
        return await step()
      } finally {
        this.#turn = undefined
        this.#hasBegun = false
      }
    })
    const ended = turn.catch(swallow)
    // The calls that were held come before the next turn.
    this.#lastTurn = ended.then(() => setImmediate())
    return turn
  }

  /**
   * Makes a client's call: at once unless a turn is being taken, as clients rely on the order of their calls. `make` is
   * told whether the call before was a script, which can have moved the focus.
   */
  async call<Value>(kind: ClientCall, make: (isAfterScript: boolean) => Promise<Value>): Promise<Value> {
    if (this.#hasBegun || (this.#turn && this.#beginsStep(kind))) await withinLimit(this.#turn, HOLD_LIMIT)
    const { script, mouse, text } = this.#lastCalls
    this.#note(kind)
    return make(script > Math.max(mouse, text)).finally(() => this.#note(kind))
  }

  /** A client that never pauses is stopped there. After a click, the text for the field may be still to come. */
  #beginsStep(kind: ClientCall): boolean {
    return kind === 'script' && this.#lastCalls.mouse <= this.#lastCalls.text
  }

  #note(kind: ClientCall): void {
    this.#lastCalls[kind] = performance.now()
  }

  async #untilPause(...kinds: ClientCall[]): Promise<void> {
    for (const deadline = performance.now() + PAUSE_LIMIT; performance.now() < deadline; ) {
      const quiet = performance.now() - Math.max(...kinds.map(kind => this.#lastCalls[kind]))
      if (quiet >= STEP_PAUSE) return
      await sleep(STEP_PAUSE - quiet)
    }
  }
}
