import { setTimeout as sleep } from 'node:timers/promises'
import { clamp } from '../../../ext/clamp.ts'
import { AGENT_PAGE_SCRIPT, type AgentPageScript, type PageReader } from '../../../messages/agent.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'
import { lossOfPage } from '../../../platform/protocol/session.ts'
import { withinLimit } from '../../../platform/timeLimit.ts'
import { dialogOf, isOfScript, onDialog, type ShownDialog } from '../../page/pageDialogs.ts'
import { messageOf } from '../../util/errors.ts'
import { callAgainInPage } from '../../util/pageScript.ts'
import { startOfTask } from '../sessions.ts'
import { wrapUntrusted } from '../untrusted.ts'

/** The script world of the agent in every page. */
export const ISOLATED_WORLD = 1847

const SCRIPT_LIMIT = 15_000
const ANSWER_LIMIT = 60_000
const ANSWER_POLL = 100
/** Another program in the page, such as Playwright, answers its dialogs at once. */
const PROGRAMS_ANSWER = 300
/** A connected program has no task that began at a certain time. */
const LATELY = 60_000

const LOST = { closed: 'The tab was closed.', crashed: 'The page crashed. Use navigate to load it again.' }

const SILENT = 'The page did not answer in time: a script in it is still running.'

export const textOfDialog = ({ type, message }: ShownDialog) =>
  type === 'leave' ? 'Leave this page? Changes may not be saved.' : message.slice(0, 500)

/** For a model. */
export function aboutDialog(
  opening: string,
  dialog: ShownDialog,
  advice = 'It stands still until the user has answered in the tab. Ask them to.',
): string {
  return `${opening} (${dialog.type}). ${advice}\n${wrapUntrusted(undefined, textOfDialog(dialog))}`
}

/** Ends work that may wait for the user's answer to a dialog, and got a no or none. */
export class DialogError extends Error {
  readonly dialog: ShownDialog
  readonly isDeclined: boolean

  constructor(dialog: ShownDialog, isDeclined: boolean) {
    const question = textOfDialog(dialog)
    const declined = `you declined what the page asked${question && `: "${question}"`}`
    super(isDeclined ? declined : "the page's dialog was not answered")
    this.dialog = dialog
    this.isDeclined = isDeclined
  }
}

interface CallOptions {
  reader?: PageReader
  /** Ends the work as the page's loss does. */
  signal?: AbortSignal | undefined
  /** In ms since 1970. Until then a dialog ends nothing, unless the user declines it: a pause lasts until they answer. */
  answerBy?: number
  /** Whether the work goes on after the user's no to this question of the page's script. */
  mayDecline?: (question: string) => boolean
}

/**
 * A piece of work in one page, whichever tab is selected meanwhile. When the page closes, crashes or opens a dialog,
 * the step in progress fails with a sentence that says so, and no further step begins.
 */
export class PageCall {
  readonly page: PageView
  readonly reader: PageReader
  readonly #ended = new AbortController()
  readonly #waitsForDialogs: boolean
  #hasTurn = false

  private constructor(page: PageView, reader: PageReader, waitsForDialogs: boolean) {
    this.page = page
    this.reader = reader
    this.#waitsForDialogs = waitsForDialogs
  }

  static async run<Value>(
    page: PageView,
    work: (call: PageCall) => Promise<Value>,
    { reader = 'task', signal, answerBy, mayDecline = () => false }: CallOptions = {},
  ): Promise<Value> {
    const waitsForDialogs = answerBy !== undefined
    const dialog = dialogOf(page)
    if (dialog && !waitsForDialogs)
      throw new Error(aboutDialog('Nothing was done: the page shows a dialog', dialog))
    const call = new PageCall(page, reader, waitsForDialogs)
    page.remote.keepUsersText(startOfTask(page) ?? Date.now() - LATELY)
    const end = (error: Error) => call.#ended.abort(error)
    const onClosed = () => end(new Error(LOST.closed))
    const onCrashed = () => end(new Error(LOST.crashed))
    page.on('destroyed', onClosed).on('render-process-gone', onCrashed)
    const onStopped = () => end(signal?.reason)
    signal?.addEventListener('abort', onStopped)
    const limitAnswer = async (shown: ShownDialog) => {
      const left = (answerBy ?? 0) - Date.now()
      // Whoever needed the answer by then has gone, and the work goes on.
      const isPast = waitsForDialogs && left < 0
      await sleep(isPast ? ANSWER_LIMIT : clamp(left, PROGRAMS_ANSWER, ANSWER_LIMIT))
      if (dialogOf(page) !== shown) return
      end(
        waitsForDialogs
          ? new DialogError(shown, false)
          : new Error(aboutDialog('The page opened a dialog', shown)),
      )
    }
    const stop = onDialog(page, (shown, isDeclined) => {
      if (!isDeclined) limitAnswer(shown)
      else if (waitsForDialogs && !(isOfScript(shown) && mayDecline(shown.message)))
        end(new DialogError(shown, true))
    })
    try {
      if (dialog) {
        limitAnswer(dialog)
        await call.sleep(0)
      }
      return await work(call)
    } catch (error) {
      const loss = lossOfPage(error)
      throw loss ? new Error(LOST[loss]) : error
    } finally {
      page.off('destroyed', onClosed).off('render-process-gone', onCrashed)
      signal?.removeEventListener('abort', onStopped)
      stop()
    }
  }

  step<Value>(action: (signal: AbortSignal) => Promise<Value>): Promise<Value> {
    const { signal } = this.#ended
    return new Promise((resolve, reject) => {
      signal.throwIfAborted()
      const onEnd = () => reject(signal.reason)
      signal.addEventListener('abort', onEnd)
      action(signal)
        .then(resolve, reject)
        .finally(() => signal.removeEventListener('abort', onEnd))
    })
  }

  async sleep(time: number): Promise<void> {
    await this.step(() => sleep(time))
    if (!this.#waitsForDialogs || !dialogOf(this.page)) return
    while (dialogOf(this.page)) await this.step(() => sleep(ANSWER_POLL))
    // The page has stood still, and the time was meant for it.
    await this.sleep(time)
  }

  /** Gives the page time to begin a load, to end it within `limit`, and to draw what came. */
  async settle(limit = 10_000, isWaiting = () => false): Promise<void> {
    const deadline = Date.now() + limit
    await this.sleep(300)
    while ((this.page.isLoading() || isWaiting()) && Date.now() < deadline) await this.sleep(200)
    await this.sleep(400)
  }

  /** Runs a script in the agent's world. */
  runInPage(code: string): Promise<unknown> {
    return this.step(() =>
      this.#answerOf(this.page.remote.runIsolated(ISOLATED_WORLD, code, Number.POSITIVE_INFINITY)),
    )
  }

  /** While the page waits for the user's answer it stands still, and that time does not count. */
  async #answerOf(running: Promise<unknown>): Promise<unknown> {
    const late = Symbol('late')
    for (let left = SCRIPT_LIMIT; left > 0 && !this.#ended.signal.aborted; ) {
      const answer = await withinLimit(running, ANSWER_POLL, late)
      if (answer !== late) return answer
      if (!dialogOf(this.page)) left -= ANSWER_POLL
    }
    throw new Error(SILENT)
  }

  async ask<Name extends keyof AgentPageScript>(
    name: Name,
    ...args: Parameters<AgentPageScript[Name]>
  ): Promise<ReturnType<AgentPageScript[Name]>> {
    const answer = await callAgainInPage(this, 'agent', `${AGENT_PAGE_SCRIPT}.${name}`, args)
    return answer as ReturnType<AgentPageScript[Name]>
  }

  /** No other program does anything in the page from the work's first step to its last. */
  async undivided<Value>(work: () => Promise<Value>): Promise<Value> {
    if (this.#hasTurn) return work()
    return this.step(() =>
      this.page.remote.turns.take(() => {
        this.#hasTurn = true
        return work().finally(() => {
          this.#hasTurn = false
        })
      }),
    )
  }

  #act<Value>(action: (signal: AbortSignal) => Promise<Value>): Promise<Value> {
    return this.undivided(() => this.step(action))
  }

  /** `locate` gives the place in CSS pixels of the viewport. */
  click(locate: () => Promise<{ x: number; y: number }>): Promise<void> {
    return this.#act(signal => this.page.remote.click(locate, signal))
  }

  /** Likewise, but only with the mouse over it. */
  pointAt(locate: () => Promise<{ x: number; y: number }>): Promise<void> {
    return this.#act(signal => this.page.remote.pointAt(locate, signal))
  }

  /** For a script that types into a field. */
  lendFocus<Value>(type: () => Promise<Value>): Promise<Value> {
    return this.#act(signal => this.page.remote.lendFocus(type, signal))
  }

  pressKey(key: string): Promise<void> {
    return this.#act(signal => this.page.remote.pressKey(key, signal))
  }
}

/** Puts the engine's word for a script that ran out of time into the model's. */
export function explainSilence(error: unknown): never {
  if (!/no answer within/.test(messageOf(error))) throw error
  throw new Error(SILENT)
}
