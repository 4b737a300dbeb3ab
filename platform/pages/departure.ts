import { swallow } from '../debug.ts'
import type { PageRequest, Verdict } from '../requests.ts'
import type { Dialogs } from './dialogs.ts'
import type { FrameDocument } from './frames.ts'
import type { LivePage } from './livePage.ts'
import type { PageView } from './pageView.ts'
import type { Questions } from './questions.ts'

/** A page that hangs can be left unasked. */
const ANSWER_LIMIT = 1000

/**
 * What the user is asked before a page goes: whether to give up unsaved work, and whether to send a form again. The
 * engine asks neither for a guest, so the request for the next page waits for the answer.
 */
export class Departure {
  readonly #page: PageView
  readonly #live: LivePage
  readonly #questions: Questions
  readonly #dialogs: Dialogs
  #hasUnsavedWork = false
  /** The next load would ask the server again for what the page was. */
  #isRepeated = false
  /** The request of the last load, if it sends a form. */
  #form: string | undefined
  #heldForm: string | undefined
  #asksToResend: Promise<boolean> | undefined
  /** The document whose service worker may answer in place of a request. */
  #withWorker: FrameDocument | undefined

  constructor(page: PageView, live: LivePage, questions: Questions, dialogs: Dialogs) {
    this.#page = page
    this.#live = live
    this.#questions = questions
    this.#dialogs = dialogs
    const { frames, guest } = live
    guest.session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#hasUnsavedWork = true
    })
    guest.session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId !== guest.targetId || /sameDocument/i.test(navigationType)) return
      // A form's page comes back from the cache alone, unless that is off.
      this.#isRepeated =
        navigationType.startsWith('reload') ||
        (guest.ignoresCache && navigationType === 'historyDifferentDocument')
      this.#form = undefined
    })
    frames.on('committed', ({ isMainFrame }) => {
      if (isMainFrame) this.#hasUnsavedWork = false
    })
    frames.on('message', ({ type }, document) => {
      if (!document.isMainFrame) return
      if (type === 'hasWorker') this.#withWorker = document
      if (type === 'mayLeave') this.#askAndRelease(document)
    })
  }

  /** For a request for the top frame's next document. */
  judge({ id, method }: PageRequest): Verdict | Promise<Verdict | undefined> | undefined {
    const detour = this.#live.guest.detour.of(id)
    if (detour) {
      // Whatever the entry was asked for with, the next request is a plain one. It comes here too, and is judged then.
      const headers = { Location: detour, 'Cache-Control': 'no-store' }
      return { action: 'answer', status: 303, headers, body: Buffer.alloc(0) }
    }
    const losesWork = this.#hasUnsavedWork
    this.#form = method === 'POST' ? id : undefined
    const sendsAgain = this.#isRepeated && this.#form !== undefined
    // A redirect is the same load.
    this.#hasUnsavedWork = false
    this.#isRepeated = false
    return losesWork || sendsAgain ? this.#ask(losesWork, sendsAgain && id) : undefined
  }

  /** What the last load has brought, or its failure, is the answer to a form. */
  get answersForm(): boolean {
    return this.#form !== undefined
  }

  /** The user did not let the last load send its form again. */
  get holdsForm(): boolean {
    return this.#form !== undefined && this.#form === this.#heldForm
  }

  /** Before a load of the program's; `offset` for one within the history. */
  async isAllowed(offset = 0): Promise<boolean> {
    const { frames } = this.#live
    await this.#dialogs.leave()
    const document = this.#withWorker
    if (!document || document !== frames.main) return true
    const losesWork = await frames
      .ask(document, { type: 'hasUnsavedWork', offset }, ANSWER_LIMIT)
      .catch(swallow)
    return losesWork !== true || this.#askAndRelease(document)
  }

  async #ask(losesWork: boolean, form: string | false): Promise<Verdict | undefined> {
    if (losesWork && !(await this.#questions.ask('leave', true, this.#page))) return { action: 'stay' }
    if (!form || (await this.#mayResend())) return undefined
    this.#heldForm = form
    return { action: 'stay' }
  }

  /** Whoever reloads once more while the question is open has to answer it only once. */
  #mayResend(): Promise<boolean> {
    this.#asksToResend ??= this.#questions.ask('resend', false, this.#page).finally(() => {
      this.#asksToResend = undefined
    })
    return this.#asksToResend
  }

  async #askAndRelease(document: FrameDocument): Promise<boolean> {
    const mayLeave = await this.#questions.ask('leave', true, this.#page)
    if (mayLeave) await this.#live.frames.ask(document, { type: 'leave' }, ANSWER_LIMIT).catch(swallow)
    return mayLeave
  }
}
