import { randomUUID } from 'node:crypto'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { evaluate } from '../protocol/evaluate.ts'
import { lossOfPage } from '../protocol/session.ts'
import { callOnFrame, type FrameDocument } from './frames.ts'
import type { LivePage } from './livePage.ts'
import type { PageView } from './pageView.ts'

/** No script that comes to an end soon asks that often. */
const ENDLESS = 20
const ANSWER_LIMIT = 1000
/** Time enough for a script to begin anew. */
const PAUSE = 'new Promise(done => setTimeout(done, 100))'
/** The engine looks for the end of a script only once in some hundred rounds of a loop. */
const END_LIMIT = 5000
/** By then the load for which the user has left is under way, or there is none. */
const BEGIN_LIMIT = 10_000

/** The alerts, confirms and prompts of a page, which stands still on each. */
export class Dialogs {
  readonly #engine: Engine
  readonly #page: PageView
  readonly #live: LivePage
  #state: 'unheard' | 'open' | 'refused' | 'over' | 'orphaned' = 'unheard'
  /** By the present document, since the user last did something in it. */
  #asked = 0
  #leftAt: number | undefined
  /** The frame that asked last. */
  #askerId = ''
  /** Frames of several sites can ask at once. */
  #waiting = 0
  /** When the page's process was ended for the next page. */
  #endedAt: number | undefined
  /** The engine still waits for the answer to a question whose document is gone. */
  #isAnswerMissing = false
  /** How many ask the page now whether it may go. */
  #farewells = 0
  /** What we have the page ask. */
  readonly #ownMessage: string = randomUUID()

  constructor(engine: Engine, page: PageView, live: LivePage, onAnswered: () => void) {
    this.#engine = engine
    this.#page = page
    this.#live = live
    const { frames, guest } = live
    guest.session.on('Page.javascriptDialogOpening', ({ type, frameId, message }) => {
      if (type === 'beforeunload') return
      if (this.isOwn(message)) return this.#sendRefusal()
      this.#askerId = frameId
      this.#waiting++
      this.#onOpening()
    })
    guest.session.on('Page.javascriptDialogClosed', () => {
      this.#isAnswerMissing = false
      if (!this.isOpen || --this.#waiting > 0) return
      this.#state = 'over'
      onAnswered()
    })
    /** Frames also end as the next page comes, which has to be there first. */
    const orphan = (isPageThere: Promise<unknown> = Promise.resolve()) => {
      this.#isAnswerMissing ||= this.#state === 'open'
      this.#state = 'orphaned'
      this.#waiting = 0
      isPageThere.then(() => this.#endWait()).catch(swallow)
    }
    const isAsking = (frameId: string) => this.#state === 'open' && frameId === this.#askerId
    frames.on('ended', frameId => {
      if (!isAsking(frameId)) return
      orphan()
      onAnswered()
    })
    // A new window that stands still on a question of its own can't be looked into.
    frames.on('found', ({ frameId }, _isError, status) => {
      if (this.#state !== 'unheard' && !isAsking(frameId)) return
      orphan(status)
      onAnswered()
    })
    frames.on('committed', ({ isMainFrame }, _isError, status) => {
      if (!isMainFrame) return
      const isRefused = this.#state === 'refused'
      orphan(status)
      if (isRefused) this.#state = 'over'
      this.#passOnKeyboard().catch(swallow)
      this.#beginAnew()
    })
    // Not every way out of a page leads to another document, and what the user clicks may ask.
    frames.on('message', ({ type }) => type === 'userActs' && this.#beginAnew())
  }

  /** Nobody needs to be told of the end of a page that was ended for the next one. */
  get hasEndedPage(): boolean {
    return this.#endedAt !== undefined
  }

  /** Whether the page stands still on a question. */
  get isOpen(): boolean {
    return this.#state === 'open' || this.#state === 'refused'
  }

  /**
   * Whether the dialog that the element tells of now needs no answer. The element is the last to know: a program that
   * drives the page can answer before that, and so can we. Only the first of a new window may come before we listen.
   */
  get isOver(): boolean {
    return this.#state === 'refused' || this.#state === 'over' || this.isOrphaned
  }

  /** The document that asked is gone: an answer to it would end the engine. */
  get isOrphaned(): boolean {
    return this.#state === 'orphaned'
  }

  /** Whether the question is ours, which has its answer already. */
  isOwn(message: string): boolean {
    return message === this.#ownMessage
  }

  /** While a page says whether it may go, no dialog of its own comes up, as in the engine. */
  async refuseDuring<Answer>(farewell: Promise<Answer>): Promise<Answer> {
    this.#farewells++
    try {
      return await farewell
    } finally {
      this.#farewells--
    }
  }

  /** The user goes on to another page, which would wait for the answer, and for a script that asks in a loop. */
  async leave(): Promise<void> {
    if (this.isOpen || this.#asked >= ENDLESS) await this.#endAsking()
  }

  /**
   * The page is about to be closed. The dialog that the user saw has been refused with its tab, but a script that asks in
   * a loop goes on.
   */
  async close(): Promise<void> {
    if (this.#asked === 0) return
    await this.#live.guest.command('hide')
    await this.#endAsking()
  }

  /**
   * While the engine waits for an answer it holds back what frames load, and where scripts go. The end of any other
   * question ends the wait.
   */
  async #endWait(): Promise<void> {
    const { frames } = this.#live
    if (!this.#isAnswerMissing || this.isOpen || !frames.main) return
    await frames.evaluate(frames.main, `alert('${this.#ownMessage}')`)
  }

  async #endAsking(): Promise<void> {
    this.#leftAt = performance.now()
    this.#refuse()
    const { session } = this.#live.guest
    const asker = this.#live.frames.byId(this.#askerId)
    if (asker && asker.session !== session) await this.#silence(asker)
    if (await this.#answers('0')) return
    if (await this.#isTiedToOthers()) {
      await session.send('Runtime.terminateExecution', undefined, END_LIMIT).catch(swallow)
      if (await this.#answers(PAUSE)) return
    }
    // A script that was only stopped can begin anew by a timer, and nothing reaches it once the next page is there.
    this.#endedAt = Date.now()
    await session.send('Page.crash', undefined, END_LIMIT).catch(swallow)
  }

  /** A frame of another site that goes on asking would end the engine as the next page comes. */
  async #silence({ session, frameId, parentId = '' }: FrameDocument): Promise<void> {
    const before = this.#asked
    const isHung = !(await this.#answers(PAUSE, session))
    if (!isHung && this.#asked === before) return
    // Sent first, it comes before a timer that would begin anew.
    const isSilent = session.send('Emulation.setScriptExecutionDisabled', { value: true }, END_LIMIT)
    if (isHung) await session.send('Runtime.terminateExecution', undefined, END_LIMIT).catch(swallow)
    await isSilent.catch(swallow)
    // A next page from the same site would let its scripts run again.
    await this.#removeFrame(frameId, parentId).catch(swallow)
  }

  async #removeFrame(frameId: string, parentId: string): Promise<void> {
    const { frames, guest } = this.#live
    const { session } = frames.byId(parentId) ?? guest
    await callOnFrame({ session }, frameId, 'function () { this.remove() }', ANSWER_LIMIT)
  }

  /** A page that is gone asks no more either. */
  async #answers(expression: string, session = this.#live.guest.session): Promise<boolean> {
    try {
      await evaluate(session, { expression }, ANSWER_LIMIT)
      return true
    } catch (error) {
      return lossOfPage(error) !== undefined
    }
  }

  /** A page shares its process with the one that opened it, where the user may have unsaved work. */
  async #isTiedToOthers(): Promise<boolean> {
    const { targetId } = this.#live.guest
    const { targetInfos } = await this.#engine.browser.send('Target.getTargets')
    return targetInfos.some(
      target => target.canAccessOpener && [target.targetId, target.openerId].includes(targetId),
    )
  }

  /** The process takes the keyboard with it, which is the next page's unless the user has gone elsewhere since. */
  async #passOnKeyboard(): Promise<void> {
    const endedAt = this.#endedAt
    const { window } = this.#page
    if (endedAt === undefined || !window?.isFocused) return
    // The element counts as focused still.
    await window.focusInterface()
    await this.#live.guest.command('focus', endedAt)
  }

  #beginAnew(): void {
    this.#asked = 0
    this.#leftAt = undefined
    this.#endedAt = undefined
  }

  get #isLeft(): boolean {
    if (this.#leftAt === undefined) return false
    return performance.now() - this.#leftAt < BEGIN_LIMIT || this.#page.isLoading()
  }

  #onOpening(): void {
    this.#state = 'open'
    this.#asked++
    if (this.#isLeft || this.#farewells > 0) this.#refuse()
  }

  #refuse(): void {
    if (!this.isOpen) return
    this.#state = 'refused'
    this.#sendRefusal()
  }

  #sendRefusal(): void {
    this.#live.guest.session.tell('Page.handleJavaScriptDialog', { accept: false })
  }
}
