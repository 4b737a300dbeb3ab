import { RECEIVER, type ToPage } from '../inWindow/wire.ts'
import type { Session } from '../protocol/session.ts'

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** The main process's end of the message line to a window's page, also after that was loaded anew. */
export class Channel {
  readonly #session: Session
  readonly #waiting = new Map<number, Waiting>()
  #lastCall = 0

  constructor(session: Session) {
    this.#session = session
    session.onEnd(reason => this.end(reason))
  }

  send(message: ToPage): void {
    this.#session.tell('Runtime.evaluate', { expression: `${RECEIVER}(${JSON.stringify(message)})` })
  }

  /** Waits as long as the page takes: a question may be one to the user. */
  ask(name: string, data: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const call = ++this.#lastCall
      this.#waiting.set(call, { resolve, reject })
      this.send({ type: 'question', name, data, call })
    })
  }

  settle(call: number, result: unknown, error?: string): void {
    const waiting = this.#waiting.get(call)
    this.#waiting.delete(call)
    if (error === undefined) waiting?.resolve(result)
    else waiting?.reject(new Error(error))
  }

  end(reason: string): void {
    for (const call of [...this.#waiting.keys()]) this.settle(call, undefined, reason)
  }
}
