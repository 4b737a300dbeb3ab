import type { Protocol } from 'devtools-protocol'
import { isRecord } from '../../messages/define.ts'
import type { Session } from '../protocol/session.ts'
import { isOwnWorld, type Params } from './rules.ts'

/** What the engine calls an object or a stack frame: process, script context, number. */
const ID_IN_CONTEXT = /^-?\d+\.(\d+)\.\d+$/

/**
 * Keeps the scripts that the browser runs in a web page from a client. Its debugger could stop in them, and there speak
 * to the interface in their name.
 */
export class OwnWorld {
  readonly #session: Session
  /** The script contexts, by their numbers, with the names that no other context ever gets. */
  readonly #contexts = new Map<number, string>()
  readonly #scripts = new Set<string>()
  #hasDebugger = false
  #hasStoppedUnseen = false

  constructor(session: Session) {
    this.#session = session
  }

  /** Call it before the client's debugger starts. */
  expectDebugger(): void {
    // Only with its script domain on does the engine say which scripts are ours.
    this.#session.tell('Runtime.enable')
    this.#session.tell('Debugger.enable')
    this.#hasDebugger = true
    this.#passOver()
  }

  /** Whether an event is not for the client. Takes our part out of one that is. */
  hides(method: string, params: Params): boolean {
    switch (method) {
      case 'Runtime.executionContextCreated':
        return this.#onContext((params as unknown as Protocol.Runtime.ExecutionContextCreatedEvent).context)
      case 'Runtime.executionContextsCleared':
        this.#contexts.clear()
        this.#scripts.clear()
        return false
      case 'Runtime.executionContextDestroyed':
        return this.#contexts.delete(Number(params.executionContextId))
      case 'Debugger.paused':
        return this.#onPaused(params as unknown as Protocol.Debugger.PausedEvent)
      case 'Debugger.resumed': {
        const wasUnseen = this.#hasStoppedUnseen
        this.#hasStoppedUnseen = false
        return wasUnseen
      }
    }
    const from = isRecord(params.exceptionDetails) ? params.exceptionDetails : params
    const isOurs = this.#contexts.has(Number(from.executionContextId))
    if (isOurs && params.scriptId) this.#scripts.add(String(params.scriptId))
    return isOurs
  }

  /** Whether a call names such a context, one of its scripts, or an object or a stack frame in it. */
  isNamedIn(params: Params): boolean {
    const parts = [params, params.location, params.start].filter(isRecord)
    return parts
      .flatMap(part => Object.entries(part))
      .some(([name, value]) => {
        if (name === 'scriptId') return this.#scripts.has(String(value))
        if (/^(executionC|c)ontextId$/.test(name)) return this.#contexts.has(Number(value))
        return name.endsWith('Id') && this.#contexts.has(this.#contextOf(value))
      })
  }

  #contextOf = (id: unknown): number => Number(ID_IN_CONTEXT.exec(String(id))?.[1])

  #onContext({ id, name, uniqueId }: Protocol.Runtime.ExecutionContextDescription): boolean {
    if (!isOwnWorld(name)) return false
    this.#contexts.set(id, uniqueId)
    this.#passOver()
    return true
  }

  #onPaused(event: Protocol.Debugger.PausedEvent): boolean {
    const isOurs = ({ callFrameId }: Protocol.Debugger.CallFrame) =>
      this.#contexts.has(this.#contextOf(callFrameId))
    const [top] = event.callFrames
    event.callFrames = event.callFrames.filter(frame => !isOurs(frame))
    if (!top || !isOurs(top)) return false
    // The engine passes over a new document's scripts only once it was told of them.
    this.#hasStoppedUnseen = true
    this.#session.tell('Debugger.resume')
    return true
  }

  #passOver(): void {
    if (!this.#hasDebugger) return
    this.#session.tell('Debugger.setBlackboxExecutionContexts', { uniqueIds: [...this.#contexts.values()] })
  }
}
