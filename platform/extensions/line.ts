import { isRecord } from '../../messages/define.ts'
import { swallow } from '../debug.ts'
import type { FromExtension, RequestListener, ToExtension } from './shared/wire.ts'

/** A "framed" page of the extension is shown inside a site. */
export type LineKind = 'worker' | 'background' | 'page' | 'framed' | 'content'

/** Whoever serves the extension API. */
export interface LineHost {
  /** Gives the answer, or throws the refusal. */
  call(line: Line, name: string, args: unknown[]): unknown
  listen(line: Line, name: string, listeners: RequestListener[]): void
  started(line: Line): void
}

/** The other end runs strangers' code: what it sends may be anything. */
export function parseMessages(payload: string): FromExtension[] {
  try {
    const messages: unknown = JSON.parse(payload)
    return Array.isArray(messages) ? (messages.filter(isRecord) as FromExtension[]) : []
  } catch {
    return []
  }
}

/**
 * The line to one place where an extension's code runs: its worker, one of its pages, or its world in a document.
 * Whose it is, is known from how it was laid and never from what is said on it.
 */
export class Line {
  readonly extensionId: string
  readonly kind: LineKind
  readonly url: string
  /** The events that it has had a listener for. */
  readonly listening = new Set<string>()
  hasStarted = false
  readonly #host: LineHost
  readonly #deliver: (messages: ToExtension[]) => Promise<unknown>
  readonly #asked = new Map<number, (result: unknown) => void>()
  readonly #endListeners = new Set<() => void>()
  #held: ToExtension[] = []
  #lastQuestion = 0
  #isOpen = true

  constructor(
    { extensionId, kind, url }: Pick<Line, 'extensionId' | 'kind' | 'url'>,
    host: LineHost,
    deliver: (messages: ToExtension[]) => Promise<unknown>,
  ) {
    this.extensionId = extensionId
    this.kind = kind
    this.url = url
    this.#host = host
    this.#deliver = deliver
  }

  get isOpen(): boolean {
    return this.#isOpen
  }

  tell(name: string, ...args: unknown[]): void {
    this.#send({ type: 'event', name, args })
  }

  /** Waits for as long as the line lasts; its end answers nothing. */
  ask(name: string, ...args: unknown[]): Promise<unknown> {
    if (!this.#isOpen) return Promise.resolve(undefined)
    return new Promise(resolve => {
      this.#asked.set(++this.#lastQuestion, resolve)
      this.#send({ type: 'event', id: this.#lastQuestion, name, args })
    })
  }

  onEnd(listener: () => void): () => void {
    this.#endListeners.add(listener)
    return () => this.#endListeners.delete(listener)
  }

  end(): void {
    if (!this.#isOpen) return
    this.#isOpen = false
    for (const resolve of this.#asked.values()) resolve(undefined)
    for (const listener of this.#endListeners) listener()
  }

  receive(message: FromExtension): void {
    if (!this.#isOpen) return
    switch (message.type) {
      case 'call':
        this.#answer(message)
        break
      case 'reply':
        this.#asked.get(message.id)?.(message.result)
        this.#asked.delete(message.id)
        break
      case 'listen':
        this.listening.add(String(message.name))
        this.#host.listen(
          this,
          String(message.name),
          Array.isArray(message.listeners) ? message.listeners : [],
        )
        break
      case 'started':
        this.hasStarted = true
        this.#host.started(this)
        break
    }
  }

  async #answer({ id, name, args }: Extract<FromExtension, { type: 'call' }>): Promise<void> {
    try {
      const result = await this.#host.call(this, String(name), Array.isArray(args) ? args : [])
      if (id !== undefined) this.#send({ type: 'answer', id, result })
    } catch (error) {
      if (id === undefined) swallow(error)
      else this.#send({ type: 'answer', id, error: error instanceof Error ? error.message : String(error) })
    }
  }

  /** What one turn of the loop has to say travels together: a page asks for hundreds of files at once. */
  #send(message: ToExtension): void {
    if (!this.#isOpen || this.#held.push(message) > 1) return
    setImmediate(() => {
      const messages = this.#held
      this.#held = []
      if (this.#isOpen) this.#deliver(messages).catch(swallow)
    })
  }
}
