import type { LeaveQuestion } from '../pages/remote/pageRemote.ts'
import type { Params } from './rules.ts'

/**
 * The engine lets a page with unsaved work go, and tells of a question that has its answer already. The browser asks in
 * its place, which looks to a client like the engine's own dialog.
 */
export class LeaveDialog {
  readonly #tell: (method: string, params: Params) => void
  #question: LeaveQuestion | undefined
  #isEnginesOpen = false

  constructor(tell: (method: string, params: Params) => void) {
    this.#tell = tell
  }

  /** Whether an event tells of the engine's question. */
  hides(method: string, { type }: Params): boolean {
    const isOpening = method === 'Page.javascriptDialogOpening'
    const isOfQuestion = isOpening ? type === 'beforeunload' : this.#isEnginesOpen
    if (!isOpening && method !== 'Page.javascriptDialogClosed') return false
    this.#isEnginesOpen = isOpening && isOfQuestion
    return isOfQuestion
  }

  open(question: LeaveQuestion, frameId: string, url: string): void {
    this.#question = question
    const dialog = { type: 'beforeunload', message: '', defaultPrompt: '', hasBrowserHandler: true }
    this.#tell('Page.javascriptDialogOpening', { ...dialog, frameId, url })
    question.answered.then(result => {
      this.#question = undefined
      this.#tell('Page.javascriptDialogClosed', { frameId, result, userInput: '' })
    })
  }

  /** False when there is no question that the client was told of. */
  answer(mayLeave: boolean): boolean {
    const question = this.#question
    this.#question = undefined
    question?.answer(mayLeave)
    return question !== undefined
  }
}
