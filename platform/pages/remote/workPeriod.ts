import { swallow } from '../../debug.ts'
import type { RunningPage } from '../runningPage.ts'

/** The next call of a program at work comes well within this. */
const LINGER = 5000
const FRAMES_LIMIT = 1000

export const TWO_FRAMES = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))'

/**
 * A stretch of another program's work in a page. All that time the page is drawn and takes itself for focused, so that
 * it neither stands still nor sees the keyboard come and go with each key.
 */
export class WorkPeriod {
  /** Settles when the page has been drawn. */
  readonly isDrawn: Promise<unknown>
  readonly #page: RunningPage
  readonly #onEnd: () => void
  readonly #endFocus: () => void
  #calls = 0
  #timer: NodeJS.Timeout | undefined

  constructor(page: RunningPage, onEnd: () => void) {
    const { guest, frames, messages } = page
    this.#page = page
    this.#onEnd = onEnd
    this.#endFocus = messages.feignFocus()
    this.isDrawn = guest
      .command('keepDrawn', true)
      .then(() => frames.main && frames.evaluate(frames.main, TWO_FRAMES, FRAMES_LIMIT))
      .catch(swallow)
  }

  async include<Value>(call: () => Promise<Value>): Promise<Value> {
    this.#calls++
    clearTimeout(this.#timer)
    try {
      return await call()
    } finally {
      if (--this.#calls === 0) this.#timer = setTimeout(() => this.#end(), LINGER)
    }
  }

  #end(): void {
    this.#onEnd()
    this.#page.guest.command('keepDrawn', false)
    this.#endFocus()
  }
}
