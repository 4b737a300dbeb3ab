import { randomUUID } from 'node:crypto'
import { cutText } from '../../../ext/cleanText.ts'
import { isRecord } from '../../../messages/define.ts'
import { privateMode } from '../../agent/engineChoice.ts'
import { STOPPED_NOTE, SYSTEM_PROMPT } from '../../agent/prompt.ts'
import type { ClaudeEvent } from '../../claudeCode/output.ts'
import { findClaude } from '../../claudeCode/program.ts'
import { type ClaudeRunEnd, plainTitle, StartFailure, startClaudeRun } from '../../claudeCode/run.ts'
import { bridge } from '../state.ts'
import { cleanPhoneTools } from './cleaning.ts'
import { PhoneRun } from './phoneRun.ts'

const MAX_TASK = 20_000
const MAX_CONVERSATIONS = 20
const MAX_DETAIL = 2000

const PROMPT = `${SYSTEM_PROMPT.replace(
  'a web browser.',
  "a web browser, here running on the user's phone.",
).replace('using the tools provided', 'using the phone browser tools')}

The user is on their phone and reads your replies there, so keep them short.`

const CONVERSATION_LOST =
  'The earlier conversation was not found on your PC. Send your message again to start a new one.'

const REFUSALS = {
  private: [
    403,
    'Private mode is on in Corvella on your PC, so Claude Code (which sends pages to Anthropic) cannot be used. Turn Private mode off on the PC, or use a local AI.',
  ],
  busy: [409, 'Claude Code on your PC is still working on the last task. Stop it or wait.'],
  empty: [400, 'Write a task first.'],
  tools: [400, 'The phone sent no usable tools.'],
  'no-claude': [
    503,
    'Claude Code is not installed on your PC. Install it there, or use another engine on the phone.',
  ],
  spawn: [500, 'Could not start Claude Code on your PC.'],
} as const

export interface Answer {
  status: number
  body: object
}

function refusal(error: keyof typeof REFUSALS, detail?: string): Answer {
  const [status, message] = REFUSALS[error]
  return { status, body: { error, message, detail } }
}

/** Claude Code's session for each conversation of the phone, the one used last at the end. */
const conversations = new Map<string, string>()

/** It stays after its end, for the phone to read the rest, until the next one begins. */
export let currentRun: PhoneRun | undefined

export const isBusy = (): boolean => currentRun?.isDone === false

export const stopPhoneRun = (): void => currentRun?.stop()

function useConversation(asked: unknown): { conversation: string; sessionId: string; isFirst: boolean } {
  const known = typeof asked === 'string' ? conversations.get(asked) : undefined
  const conversation = known ? (asked as string) : randomUUID()
  const sessionId = known ?? randomUUID()
  conversations.delete(conversation)
  conversations.set(conversation, sessionId)
  for (const old of [...conversations.keys()].slice(0, -MAX_CONVERSATIONS)) conversations.delete(old)
  return { conversation, sessionId, isFirst: !known }
}

function placeText(page: unknown): string {
  if (!isRecord(page) || typeof page.url !== 'string' || page.url === '')
    return 'There is no page open on the phone yet. Use navigate to open one.\n\n'
  const title = plainTitle(cutText(page.title || 'untitled', 200))
  return `Current tab on the phone: ${title} (${cutText(page.url, 2000)})\n\n`
}

/** The phone can offer none of the panel's remedies. */
function forPhone(event: ClaudeEvent): ClaudeEvent {
  if (event.kind !== 'error') return event
  const { kind, message, detail } = event
  return { kind, message, ...(detail && { detail: cutText(detail, MAX_DETAIL) }) }
}

function finish(run: PhoneRun, conversation: string, { isLost, canResume }: ClaudeRunEnd): void {
  if (!canResume) conversations.delete(conversation)
  if (run.signal.aborted) run.add({ kind: 'note', message: STOPPED_NOTE })
  if (isLost) run.add({ kind: 'note', message: CONVERSATION_LOST })
  run.end()
}

/** Starts Claude Code with the phone's tools and none of this browser's. */
export function startPhoneRun(body: Record<string, unknown>): Answer {
  if (privateMode()) return refusal('private')
  if (isBusy()) return refusal('busy')
  const text = typeof body.text === 'string' ? cutText(body.text.trim(), MAX_TASK) : ''
  if (!text) return refusal('empty')
  const tools = cleanPhoneTools(body.tools)
  if (!tools) return refusal('tools')
  const program = findClaude()
  if (!program) return refusal('no-claude')

  const { conversation, sessionId, isFirst } = useConversation(body.conversation)
  const run = new PhoneRun(tools)
  try {
    startClaudeRun({
      program,
      server: {
        name: 'phone',
        url: `http://127.0.0.1:${bridge.port}/phone-mcp/${run.id}`,
        token: run.secret,
      },
      configName: 'claudeCodePhoneMcp.json',
      prompt: PROMPT,
      sessionId,
      isFirst,
      input: placeText(body.page) + text,
      signal: run.signal,
      emit: event => run.add(forPhone(event)),
    }).then(end => finish(run, conversation, end))
  } catch (error) {
    run.end()
    if (isFirst) conversations.delete(conversation)
    if (error instanceof StartFailure) return refusal('spawn', error.message)
    throw error
  }
  currentRun = run
  return { status: 200, body: { run: run.id, conversation } }
}
