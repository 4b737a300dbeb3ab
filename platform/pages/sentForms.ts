import { askedOnce } from '../askedOnce.ts'
import type { PageRequest } from '../requests.ts'
import type { DevTools } from './devTools.ts'
import type { Guest } from './guest.ts'
import type { PageView } from './pageView.ts'
import type { Questions } from './questions.ts'

/** A form that a load sends. */
export interface SentForm {
  /** The request that carries it. */
  id: string
  /** Where its answer is looked for, if the page had it before. */
  source: 'cache' | 'server' | undefined
}

/**
 * The forms that a page's loads send. The engine would send one again without a question: with every reload, and on the
 * way back to its answer when the cache is off. With the cache on, that way fails when the answer is no longer there.
 */
export class SentForms {
  readonly #page: PageView
  readonly #guest: Guest
  readonly #questions: Questions
  readonly #devTools: DevTools
  /** Where the load that has begun looks for what the page was. */
  #source: SentForm['source']
  #last: SentForm | undefined
  /** The reload that comes next sends what the user has just let go. */
  #isAllowed = false
  readonly #ask = askedOnce(() => this.#questions.ask('resend', false, this.#page))

  constructor(page: PageView, guest: Guest, questions: Questions, devTools: DevTools) {
    this.#page = page
    this.#guest = guest
    this.#questions = questions
    this.#devTools = devTools
    guest.session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId !== guest.targetId || /sameDocument/i.test(navigationType)) return
      this.#last = undefined
      this.#source = undefined
      if (navigationType === 'historyDifferentDocument') this.#source = 'cache'
      if (navigationType.startsWith('reload') && !this.#isAllowed) this.#source = 'server'
      this.#isAllowed = false
    })
  }

  /** What the last load has brought, or its failure, is the answer to a form. */
  get hasAnswer(): boolean {
    return this.#last !== undefined
  }

  /** Must see every request for the page's next document. */
  note({ id, method }: PageRequest): SentForm | undefined {
    this.#last = method === 'POST' ? { id, source: this.#source } : undefined
    // A redirect is the same load.
    this.#source = undefined
    return this.#last
  }

  /** Before the form leaves. */
  async maySend(form: SentForm): Promise<boolean> {
    if (form.source === 'cache' && (await this.#isCacheOff())) form.source = 'server'
    return form.source !== 'server' || this.#ask()
  }

  /** After a request has failed. Where only the cache was asked, a reload can send the form again. */
  async mayReload(id: string): Promise<boolean> {
    const form = this.#last
    if (form?.id !== id || form.source !== 'cache') return true
    const isAllowed = await this.#ask()
    // The user may have gone on meanwhile.
    this.#isAllowed = isAllowed && this.#last === form
    return isAllowed
  }

  async #isCacheOff(): Promise<boolean> {
    return this.#guest.ignoresCache || this.#devTools.ignoresCache()
  }
}
