import { askedOnce } from '../askedOnce.ts'
import { swallow } from '../debug.ts'
import { namesReservedHost } from '../internalPages.ts'
import type { FailureVerdict, PageRequest, Verdict } from '../requests.ts'
import { withinLimit } from '../timeLimit.ts'
import type { Dialogs } from './dialogs.ts'
import type { FrameDocument } from './frames.ts'
import { isRequested } from './history.ts'
import type { LivePage } from './livePage.ts'
import type { Navigation } from './navigation.ts'
import type { PageView } from './pageView.ts'
import type { Questions } from './questions.ts'
import type { SentForm, SentForms } from './sentForms.ts'
import { hangs } from './unload.ts'

/** A page that hangs can be left unasked. */
const ANSWER_LIMIT = 1000
/** For one that has been silent already. */
const STILL_BUSY = 100
/** Clients of the DevTools port answer at once, or not at all. */
const CLIENTS_ANSWER = 300

/**
 * What the user is asked before a page goes: whether to give up unsaved work, and whether to send a form again. The
 * engine asks neither for a guest, so the request for the next page waits for the answer.
 */
export class Departure {
  readonly #page: PageView
  readonly #live: LivePage
  readonly #questions: Questions
  readonly #dialogs: Dialogs
  readonly #navigation: Navigation
  readonly sentForms: SentForms
  #hasUnsavedWork = false
  /** Whether it is a client of the DevTools port that leaves the page now. */
  #isClients = false
  readonly #mayLeave = askedOnce(() => this.#askToLeave())
  /** The document that has to be asked before a load: its worker may answer in place of a request, or the engine not ask. */
  #askedAhead: FrameDocument | undefined
  /** A program that works in the page. The next load of the browser's is the user's unless the program has said so. */
  #program: 'acts' | 'leaves' | undefined
  /** Whether the next page's server has been asked, and has not answered yet. */
  isAtServer = false
  #onStay = () => {}
  /** Until the user next keeps the page, which ends the load that was to replace it. */
  whenStaying = this.#nextStay()

  constructor(
    page: PageView,
    live: LivePage,
    questions: Questions,
    dialogs: Dialogs,
    navigation: Navigation,
    sentForms: SentForms,
  ) {
    this.#page = page
    this.#live = live
    this.#questions = questions
    this.#dialogs = dialogs
    this.#navigation = navigation
    this.sentForms = sentForms
    const { frames, guest } = live
    guest.session.on('Page.frameStartedNavigating', ({ frameId }) => {
      // A load that was given up gets no answer.
      if (frameId === guest.targetId) this.isAtServer = false
    })
    // Nor does one that was stopped, or that has led to another program.
    guest.session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === guest.targetId) this.isAtServer = false
    })
    guest.session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      this.#hasUnsavedWork = true
      // The engine tells of a load of the browser's first, and of the page's own only after this.
      this.#noteClient(navigation.awaitsDocument)
    })
    frames.on('committed', ({ isMainFrame }) => {
      if (!isMainFrame) return
      this.#hasUnsavedWork = false
      this.#program = undefined
    })
    frames.on('message', ({ type }, document) => {
      if (!document.isMainFrame) return
      if (type === 'hasWorker' || type === 'hasWorkBack') this.#askedAhead = document
      if (type !== 'mayLeave') return
      this.#noteClient(false)
      this.#askAndRelease(document)
    })
  }

  /** What the user has written since `since`, in ms since 1970, is not the program's to give up. */
  programActs(since: number): void {
    this.#program = 'acts'
    const { frames } = this.#live
    for (const document of frames.all()) frames.send(document, { type: 'programActs', since })
  }

  programLeaves(): void {
    this.#program = 'leaves'
  }

  /** To be told before a load of the browser's or of a DevTools client's, which is not the program's unless that said so. */
  async noteWhoLeaves(): Promise<void> {
    const isUser = this.#program === 'acts'
    // It goes on in the page if the user keeps that.
    this.#program = this.#program === 'leaves' ? 'acts' : undefined
    if (!isUser) return
    await this.#live.frames.askAll({ type: 'userLeaves' }, ANSWER_LIMIT)
  }

  #noteClient(isBrowsersLoad: boolean): void {
    // What the user has written beside one of our own programs stays theirs to give up.
    this.#isClients = isBrowsersLoad
      ? this.#navigation.isOutsideLoad
      : this.#program === undefined && this.#page.remote.isLeaving
  }

  /** For a request for the top frame's next document. */
  judge(request: PageRequest): Verdict | Promise<Verdict | undefined> | undefined {
    const detour = this.#live.guest.detour.of(request)
    if (detour) {
      // Whatever the entry was asked for with, the next request is a plain one. It comes here too, and is judged then.
      const headers = { Location: detour, 'Cache-Control': 'no-store' }
      return { action: 'answer', status: 303, headers, body: Buffer.alloc(0) }
    }
    this.isAtServer = !namesReservedHost(request.url)
    const losesWork = this.#hasUnsavedWork
    // A redirect is the same load.
    this.#hasUnsavedWork = false
    const form = this.sentForms.note(request)
    return losesWork || form ? this.#ask(losesWork, form) : undefined
  }

  /** Whether the page would ask the user, which goes on as it is; nothing if it is too busy to say so within `limit`. */
  async wouldAsk(limit = ANSWER_LIMIT): Promise<boolean | undefined> {
    const { frames, guest } = this.#live
    const hasUnsavedCover = this.#questions.ask('hasUnsavedCover', false, this.#page)
    if (await withinLimit(hasUnsavedCover, limit)) return true
    // A page that asks something itself goes unasked, as in the engine.
    if (!this.#page.hasBeenUsed || this.#dialogs.isOpen) return false
    // As long as the next page is awaited, the engine passes on no question.
    if (this.isAtServer) guest.session.tell('Page.stopLoading')
    await this.noteWhoLeaves()
    const answers = frames.askAll({ type: 'question', name: 'hasUnsavedWork' }, limit)
    if ((await this.#dialogs.refuseDuring(answers)).includes(true)) return true
    return (await hangs(guest.session, STILL_BUSY)) ? undefined : false
  }

  /** Before a load of the program's; `offset` for one within the history. */
  async isAllowed(offset = 0): Promise<boolean> {
    const { frames } = this.#live
    await this.#dialogs.leave()
    await this.noteWhoLeaves()
    this.#noteClient(true)
    const hasUnsavedCover = this.#questions.ask('hasUnsavedCover', false, this.#page)
    // One that is busy can't say: the user decides.
    if (await withinLimit(hasUnsavedCover, ANSWER_LIMIT, true)) return this.#mayLeave()
    const document = this.#askedAhead
    return !document || document !== frames.main || this.#askAhead(document, offset)
  }

  /**
   * Before a client ends the page, or loads `url` there. The page itself is asked where no request will come that could
   * wait for the answer.
   */
  async isAllowedToClient(url?: string): Promise<boolean> {
    const { main } = this.#live.frames
    const isHeld = url !== undefined && isRequested(url) && main !== this.#askedAhead
    if (isHeld || !main) return true
    this.#isClients = true
    return this.#askAhead(main, 0)
  }

  /**
   * Before a new page takes this one's place in another window, without the text that the user may have written. `onAsk`
   * tells that they decide.
   */
  async isAllowedToMove(onAsk: () => void, losesText: () => Promise<boolean>): Promise<boolean> {
    const { frames, guest } = this.#live
    this.#isClients = false
    await this.#dialogs.leave()
    // One that hangs can't say.
    const mayLoseText = (await hangs(guest.session)) || (await losesText())
    return !frames.main || this.#askAhead(frames.main, 0, { onAsk, losesText: mayLoseText })
  }

  async #askAhead(
    document: FrameDocument,
    offset: number,
    { onAsk = () => {}, losesText = false } = {},
  ): Promise<boolean> {
    const answer = this.#live.frames.ask(document, { type: 'hasUnsavedWork', offset }, ANSWER_LIMIT)
    const losesWork = await this.#dialogs.refuseDuring(answer).catch(swallow)
    if (losesWork !== true && !losesText) return true
    onAsk()
    return this.#askAndRelease(document)
  }

  /** A client that leaves the page can answer in the user's place, who sees nothing of a question that it answers at once. */
  async #askToLeave(): Promise<boolean> {
    let answer = (_mayLeave: boolean) => {}
    const answered = new Promise<boolean>(resolve => {
      answer = resolve
    })
    const isHeard = this.#isClients && this.#page.remote.tellLeaving({ answer, answered })
    if (isHeard && (await withinLimit(answered, CLIENTS_ANSWER)) !== undefined) return answered
    const over = new AbortController()
    answered.then(() => over.abort())
    this.#questions.ask('leave', true, this.#page, over.signal).then(answer)
    return answered
  }

  async #ask(losesWork: boolean, form: SentForm | undefined): Promise<Verdict | undefined> {
    const mayGo = (!losesWork || (await this.#mayLeave())) && (!form || (await this.sentForms.maySend(form)))
    return this.#settle(mayGo) ? undefined : { action: 'stay' }
  }

  /** For a request of the top frame that has failed. */
  async judgeFailure(request: PageRequest, reason: string): Promise<FailureVerdict | undefined> {
    this.isAtServer = false
    const overHttp = this.#page.goOnOverHttp(request, reason)
    if (overHttp !== undefined) return { action: 'redirect', url: overHttp }
    return this.#settle(await this.sentForms.mayReload(request.id)) ? undefined : { action: 'stay' }
  }

  #settle(mayGo: boolean): boolean {
    if (!mayGo) {
      this.#onStay()
      this.whenStaying = this.#nextStay()
    }
    return mayGo
  }

  #nextStay(): Promise<void> {
    return new Promise(resolve => {
      this.#onStay = resolve
    })
  }

  async #askAndRelease(document: FrameDocument): Promise<boolean> {
    const mayLeave = await this.#mayLeave()
    if (mayLeave) await this.#live.frames.ask(document, { type: 'leave' }, ANSWER_LIMIT).catch(swallow)
    return mayLeave
  }
}
