import type { AgentError } from '../../messages/agent.ts'
import { isRecord } from '../../messages/define.ts'

const MAX_STRAY = 4000
const MAX_ERRORS = 8000
const SIGN_IN_PROBLEM =
  /not logged in|\/login|invalid api key|authenticat|oauth|credential|unauthori[sz]ed|401/i
const NOT_SIGNED_IN = 'Claude Code is not signed in, or its sign-in expired.'

export type ClaudeEvent =
  | { kind: 'text-delta'; text: string }
  | { kind: 'step-end' }
  | { kind: 'action'; label: string }
  | ({ kind: 'error' } & AgentError)

export interface Exit {
  code: number | null
  signal: string | null
}

const tail = (text: string) => text.trim().split('\n').slice(-6).join('\n').slice(-1200)
const lines = (...texts: string[]) => texts.filter(Boolean).join('\n')

/** Turns what one run of Claude Code prints into events, and keeps as much as explains a failure. */
export class ClaudeOutput {
  readonly #emit: (event: ClaudeEvent) => void
  #unfinished = ''
  /** Lines that are no JSON: problems with the sign-in come this way. */
  #stray = ''
  #errors = ''
  #hasAnswered = false
  #hasResult = false
  #failure: { subtype: string; text: string; turns: number } | undefined

  constructor(emit: (event: ClaudeEvent) => void) {
    this.#emit = emit
  }

  read(text: string): void {
    // Only the new piece is searched: a line with a screenshot in it comes in hundreds.
    const [first, ...others] = text.split('\n')
    const complete = [this.#unfinished + first, ...others]
    this.#unfinished = complete.pop() ?? ''
    for (const line of complete) this.#readLine(line.trim())
  }

  readErrors(text: string): void {
    this.#errors = (this.#errors + text).slice(-MAX_ERRORS)
  }

  /** Whether Claude Code has kept a conversation of this run. */
  get hasConversation(): boolean {
    return this.#hasResult && this.#failure?.turns !== 0
  }

  get missesConversation(): boolean {
    return /No conversation found with session ID/i.test(this.#stray + this.#errors)
  }

  details({ code, signal }: Exit): string {
    return lines(
      code === null ? `signal ${signal}` : `exit code ${code}`,
      tail(this.#errors),
      tail(this.#stray),
    )
  }

  /** What went wrong in a run that ended by itself; nothing when it has answered. */
  verdict(exit: Exit): AgentError | undefined {
    const detail = this.details(exit)
    if (this.#failure) {
      const { subtype, text } = this.#failure
      if (SIGN_IN_PROBLEM.test(text))
        return { message: NOT_SIGNED_IN, detail: lines(subtype, text), fix: 'claude-setup' }
      if (subtype.includes('max_turns')) {
        const message = 'Claude Code used up its steps before finishing. Send a message to let it continue.'
        return { message, detail: subtype }
      }
      return { message: 'Claude Code could not finish this task.', detail: lines(subtype, text || detail) }
    }
    if (this.#hasResult)
      return this.#hasAnswered
        ? undefined
        : { message: 'Claude Code finished without writing an answer.', detail }
    if (exit.code === 0) return { message: 'Claude Code ended without an answer.', detail }
    if (SIGN_IN_PROBLEM.test(`${this.#errors}\n${this.#stray}`))
      return { message: NOT_SIGNED_IN, detail, fix: 'claude-setup' }
    return { message: 'Claude Code stopped unexpectedly.', detail }
  }

  #readLine(line: string): void {
    if (line === '') return
    let entry: unknown
    try {
      entry = JSON.parse(line)
    } catch {
      this.#stray = `${this.#stray}${line}\n`.slice(-MAX_STRAY)
      return
    }
    if (!isRecord(entry)) return
    const { type, message, is_error, subtype, result, num_turns } = entry
    if (type === 'assistant' && isRecord(message) && Array.isArray(message.content)) {
      for (const block of message.content.filter(isRecord)) this.#readBlock(block)
    } else if (type === 'result') {
      this.#hasResult = true
      if (is_error === true)
        this.#failure = {
          subtype: String(subtype ?? ''),
          text: String(result ?? ''),
          turns: Number(num_turns) || 0,
        }
    }
  }

  #readBlock({ type, text, name }: Record<string, unknown>): void {
    if (type === 'text' && typeof text === 'string' && text !== '') {
      this.#hasAnswered = true
      this.#emit({ kind: 'text-delta', text })
      this.#emit({ kind: 'step-end' })
    } else if (type === 'tool_use') {
      this.#emit({ kind: 'action', label: String(name) })
    }
  }
}
