import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts'
import { debugProtocol, swallow } from '../debug.ts'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

export interface Transport {
  nextCall(): number
  write(message: object): void
}

interface Waiting {
  method: string
  resolve(result: unknown): void
  reject(error: ProtocolError): void
  timer: NodeJS.Timeout | undefined
}

interface Fault {
  code: number
  message: string
}

export type RelayedAnswer = { result: unknown } | { error: Fault }

export const SERVER_ERROR = -32000

export class ProtocolError extends Error {
  readonly method: string
  /** As the protocol writes it. */
  readonly fault: Fault
  constructor(method: string, message: string, code = SERVER_ERROR) {
    super(`${method}: ${message}`)
    this.name = 'ProtocolError'
    this.method = method
    this.fault = { code, message }
  }
}

/** Long enough for a busy computer; a page that is not drawn would never answer some calls at all. */
const DEFAULT_LIMIT = 30_000
const CRASHED = 'the page crashed'
export const CLOSED = 'the page was closed'

/** Whether a call failed because its page is gone. Such a failure can come before the page's own event. */
export function lossOfPage(error: unknown): 'crashed' | 'closed' | undefined {
  if (!(error instanceof ProtocolError)) return undefined
  if (error.message.endsWith(CRASHED)) return 'crashed'
  return error.message.endsWith(CLOSED) ? 'closed' : undefined
}

function toNobody(): Transport {
  let lastCall = 0
  return { nextCall: () => ++lastCall, write() {} }
}

/**
 * One attached page (or frame, worker, the browser itself). No call waits for ever: it ends with its answer, its
 * time limit, a crash of the page, or the end of the session.
 */
export class Session {
  readonly id: string | undefined
  #transport: Transport | undefined
  readonly #early: ((transport: Transport) => void)[] = []
  readonly #waiting = new Map<number, Waiting>()
  readonly #listeners = new Map<string, Set<(params: never) => void>>()
  readonly #relayListeners = new Set<(event: string, params: never) => void>()
  readonly #endListeners = new Set<(reason: string) => void>()
  #ended: string | undefined
  #hasCrashed = false

  /** Without a transport it takes calls already, and sends them when it gets one. */
  constructor(transport?: Transport, id?: string) {
    this.#transport = transport
    this.id = id
    this.on('Inspector.targetCrashed', () => {
      this.#hasCrashed = true
      this.#failAll(CRASHED)
    })
    this.on('Inspector.targetReloadedAfterCrash', () => {
      this.#hasCrashed = false
    })
  }

  get isOpen(): boolean {
    return this.#ended === undefined
  }

  open(transport: Transport): void {
    this.#transport = transport
    for (const call of this.#early.splice(0)) call(transport)
  }

  /** `limit` in milliseconds; `Infinity` for calls that wait for the user. */
  send<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method]['paramsType'][0],
    limit = DEFAULT_LIMIT,
  ): Promise<Commands[Method]['returnType']> {
    if (this.#ended !== undefined) return Promise.reject(new ProtocolError(method, this.#ended))
    // There is nobody to run a script until the next page has loaded.
    if (this.#hasCrashed && method.startsWith('Runtime.')) {
      return Promise.reject(new ProtocolError(method, CRASHED))
    }
    return new Promise((resolve, reject) =>
      this.#whenOpen(transport => {
        const id = transport.nextCall()
        const timer =
          limit === Number.POSITIVE_INFINITY
            ? undefined
            : setTimeout(() => this.settle(id, undefined, `no answer within ${limit} ms`), limit)
        this.#waiting.set(id, { method, resolve: resolve as (result: unknown) => void, reject, timer })
        debugProtocol('call %d %s %s', id, method, this.id ?? 'browser')
        transport.write({ id, method, params, sessionId: this.id })
      }),
    )
  }

  /** Sends a call whose answer and failure make no difference. */
  tell<Method extends keyof Commands>(method: Method, params?: Commands[Method]['paramsType'][0]): void {
    this.send(method, params).catch(swallow)
  }

  /**
   * Passes on the call of an outside client, which has its own time limits. The answer is given at once, and so in its
   * order among the events.
   */
  relay(method: string, params: object, onAnswer: (answer: RelayedAnswer) => void): void {
    const reject = ({ fault }: ProtocolError) => onAnswer({ error: fault })
    if (this.#ended !== undefined) {
      reject(new ProtocolError(method, this.#ended))
      return
    }
    this.#whenOpen(transport => {
      const id = transport.nextCall()
      this.#waiting.set(id, { method, resolve: result => onAnswer({ result }), reject, timer: undefined })
      debugProtocol('relay %d %s %s', id, method, this.id ?? 'browser')
      transport.write({ id, method, params, sessionId: this.id })
    })
  }

  /** For as long as the session lasts. */
  onEvery(listener: (event: string, params: Record<string, unknown>) => void): void {
    this.#relayListeners.add(listener)
  }

  /** Waits for the next such event, no longer than for the answer to a call. */
  next<Event extends keyof Events>(event: Event, limit = DEFAULT_LIMIT): Promise<Events[Event][0]> {
    if (this.#ended !== undefined) return Promise.reject(new ProtocolError(event, this.#ended))
    return new Promise((resolve, reject) =>
      this.#whenOpen(transport => {
        const id = transport.nextCall()
        const stop = this.on(event, params => this.settle(id, params))
        const timer = setTimeout(() => this.settle(id, undefined, `did not come within ${limit} ms`), limit)
        this.#waiting.set(id, {
          method: event,
          timer,
          resolve: params => {
            stop()
            resolve(params as Events[Event][0])
          },
          reject: error => {
            stop()
            reject(error)
          },
        })
      }),
    )
  }

  on<Event extends keyof Events>(event: Event, listener: (params: Events[Event][0]) => void): () => void {
    let listeners = this.#listeners.get(event)
    if (!listeners) {
      listeners = new Set()
      this.#listeners.set(event, listeners)
    }
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  onEnd(listener: (reason: string) => void): () => void {
    this.#endListeners.add(listener)
    return () => this.#endListeners.delete(listener)
  }

  settle(id: number, result: unknown, error?: string, code?: number): void {
    const call = this.#waiting.get(id)
    if (!call) return
    this.#waiting.delete(id)
    clearTimeout(call.timer)
    if (error === undefined) call.resolve(result)
    else call.reject(new ProtocolError(call.method, error, code))
  }

  emit(event: keyof Events, params: unknown): void {
    debugProtocol('event %s %s', event, this.id ?? 'browser')
    for (const listener of this.#listeners.get(event) ?? []) listener(params as never)
    for (const listener of this.#relayListeners) listener(event, params as never)
  }

  end(reason: string): void {
    if (this.#ended !== undefined) return
    this.#ended = reason
    // Calls that nobody will ever hear fail with the others.
    if (!this.#transport) this.open(toNobody())
    this.#failAll(reason)
    for (const listener of this.#endListeners) listener(reason)
  }

  #whenOpen(call: (transport: Transport) => void): void {
    if (this.#transport) call(this.#transport)
    else this.#early.push(call)
  }

  #failAll(reason: string): void {
    for (const id of [...this.#waiting.keys()]) this.settle(id, undefined, reason)
  }
}
