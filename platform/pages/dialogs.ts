import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'
import type { LivePage } from './livePage.ts'
import type { PageView } from './pageView.ts'

interface Dialog {
  isOver: boolean
}

/** No script that comes to an end soon asks that often. */
const ENDLESS = 20
const ANSWER_LIMIT = 1000
/** The engine looks for the end of a script only once in some hundred rounds of a loop. */
const END_LIMIT = 5000
/** By then the load for which the user has left is under way, or there is none. */
const BEGIN_LIMIT = 10_000

/** The alerts, confirms and prompts of a page, which stands still on each. */
export class Dialogs {
  readonly #page: PageView
  readonly #live: LivePage
  #open: Dialog | undefined
  /** Those that the element has yet to tell of, the oldest first. */
  readonly #untold: Dialog[] = []
  /** By the present document, since the user last did something in it. */
  #asked = 0
  #asker: Session
  #leftAt: number | undefined
  #isNextRequested = false
  #ending: Promise<void> | undefined

  constructor(page: PageView, live: LivePage, onAnswered: () => void) {
    this.#page = page
    this.#live = live
    const { frames, guest } = live
    this.#asker = guest.session
    guest.session.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
      if (type === 'beforeunload') return
      this.#asker = frames.byId(frameId)?.session ?? guest.session
      this.#onOpening()
    })
    guest.session.on('Page.javascriptDialogClosed', () => {
      if (!this.#open) return
      this.#open.isOver = true
      this.#open = undefined
      onAnswered()
    })
    frames.on('committed', ({ isMainFrame }) => isMainFrame && this.#beginAnew())
    // Not every way out of a page leads to another document, and what the user clicks may ask.
    frames.on('message', ({ type }) => type === 'userActs' && this.#beginAnew())
  }

  /**
   * Whether the dialog that the element tells of now is over: a program that drives the page can answer before that,
   * and so can we.
   */
  isNextOver(): boolean {
    return this.#untold.shift()?.isOver ?? false
  }

  /** The user goes on to another page, which would wait for the answer, and for a script that asks in a loop. */
  async leave(): Promise<void> {
    if (!this.#open && this.#asked < ENDLESS) return
    this.#leftAt = performance.now()
    this.#isNextRequested = false
    this.#refuse()
    await this.#asker.send('Runtime.evaluate', { expression: '0' }, ANSWER_LIMIT).catch(swallow)
    await this.#ending
  }

  /** The next page is on its way, and would be hit by an end that comes late. */
  onNextRequested(): void {
    this.#isNextRequested = true
  }

  #beginAnew(): void {
    this.#asked = 0
    this.#leftAt = undefined
  }

  get #isLeft(): boolean {
    if (this.#leftAt === undefined) return false
    return performance.now() - this.#leftAt < BEGIN_LIMIT || this.#page.isLoading()
  }

  #onOpening(): void {
    this.#open = { isOver: false }
    this.#untold.push(this.#open)
    this.#asked++
    if (!this.#isLeft) return
    if (this.#asked >= ENDLESS && !this.#isNextRequested) this.#endScript()
    this.#refuse()
  }

  #endScript(): void {
    // A second end could come after the script, and hit the next one.
    if (this.#ending) return
    this.#ending = this.#asker
      .send('Runtime.terminateExecution', undefined, END_LIMIT)
      .then(() => {}, swallow)
      .finally(() => {
        this.#ending = undefined
      })
    // So could the first, if the script ends by itself just now: then it hits this one.
    this.#asker.tell('Runtime.evaluate', { expression: '0' })
  }

  #refuse(): void {
    if (!this.#open) return
    this.#open.isOver = true
    this.#live.guest.session.tell('Page.handleJavaScriptDialog', { accept: false })
  }
}
