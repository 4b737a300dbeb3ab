import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { swallow } from '../../../platform/debug.ts'
import { withinLimit } from '../../../platform/timeLimit.ts'
import { makeToken } from '../../util/bearer.ts'
import { type McpTool, type ToolResult, toolError } from '../mcp.ts'

const MAX_EVENTS = 1000
const POLL_LIMIT = 25_000
const CALL_LIMIT = 3 * 60_000
const SILENCE_LIMIT = 90_000

const ENDED = 'The run ended.'
const NO_ANSWER = 'The phone did not answer in time (it may be locked or offline).'

export type PhoneEvent =
  | { kind: 'text-delta'; text: string }
  | { kind: 'action'; label: string }
  | { kind: 'note'; message: string }
  | { kind: 'error'; message: string; detail?: string }
  | { kind: 'tool-call'; call: string; name: string; input: unknown }
  | { kind: 'step-end' | 'done' }

type Numbered = { seq: number } & PhoneEvent

/** One task of the phone: what the phone has yet to read, and the tool calls that wait for its answer. */
export class PhoneRun {
  readonly id = randomUUID()
  /** Opens the run's MCP route to its Claude Code. */
  readonly secret = makeToken()
  readonly tools: McpTool[]
  readonly #stopper = new AbortController()
  readonly #news = new EventEmitter().setMaxListeners(0)
  readonly #pending = new Map<string, (result: ToolResult) => void>()
  #events: Numbered[] = []
  #seq = 0
  #lastCall = 0
  #silence: NodeJS.Timeout | undefined
  #isDone = false

  constructor(tools: McpTool[]) {
    this.tools = tools
    this.hear()
  }

  get isDone(): boolean {
    return this.#isDone
  }

  get signal(): AbortSignal {
    return this.#stopper.signal
  }

  stop(): void {
    this.#stopper.abort()
  }

  /** The phone is still there. One that has gone must not leave Claude Code working. */
  hear(): void {
    clearTimeout(this.#silence)
    if (!this.#isDone) this.#silence = setTimeout(() => this.stop(), SILENCE_LIMIT)
  }

  add(event: PhoneEvent): void {
    this.#events.push({ seq: ++this.#seq, ...event })
    if (this.#events.length > MAX_EVENTS) this.#events.shift()
    this.#news.emit('event')
  }

  /** The events after this number. When there are none it waits for one, or until the phone hangs up. */
  async poll(after: number, hungUp: AbortSignal): Promise<{ events: Numbered[]; done: boolean }> {
    this.hear()
    if (!this.#isDone && this.#seq <= after) {
      await withinLimit(once(this.#news, 'event', { signal: hungUp }).catch(swallow), POLL_LIMIT)
      this.hear()
    }
    return { events: this.#events.filter(({ seq }) => seq > after), done: this.#isDone }
  }

  /** Has the phone carry out a call of Claude Code. */
  async call(name: string, input: unknown): Promise<ToolResult> {
    if (!this.tools.some(tool => tool.name === name)) return toolError(`Unknown tool: ${name}`)
    if (this.#isDone) return toolError(ENDED)
    const call = String(++this.#lastCall)
    const answer = new Promise<ToolResult>(resolve => this.#pending.set(call, resolve))
    this.add({ kind: 'tool-call', call, name, input })
    return withinLimit(answer, CALL_LIMIT, toolError(NO_ANSWER)).finally(() => this.#pending.delete(call))
  }

  /** False when no such call waits. */
  answer(call: string, result: ToolResult): boolean {
    this.hear()
    this.#pending.get(call)?.(result)
    return this.#pending.delete(call)
  }

  end(): void {
    this.#isDone = true
    clearTimeout(this.#silence)
    for (const call of this.#pending.keys()) this.answer(call, toolError(ENDED))
    this.add({ kind: 'done' })
  }
}
