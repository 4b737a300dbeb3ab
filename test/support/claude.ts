import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { answerJSON, type LocalServer, nextTurn, type Plan, pieces, serve, type Turn } from './modelPlan.ts'

export const CLAUDE_KEY = 'dummy-key-for-the-stand-in'

interface Block {
  type: string
  id?: string
  text?: string
  thinking?: string
  signature?: string
  tool_use_id?: string
  is_error?: boolean
  content?: string | Block[]
  source?: { media_type: string; data: string }
}

interface Message {
  role: string
  content: string | Block[]
}

export interface ClaudeRequest {
  headers: IncomingHttpHeaders
  body: { model: string; messages: Message[]; tools: { name: string }[] } & Record<string, unknown>
}

/** Stands in for the Claude Messages API; the real client reaches it through `ANTHROPIC_BASE_URL`. */
export interface Claude extends LocalServer {
  plan: Plan
  /** Those that were accepted. */
  requests: ClaudeRequest[]
  /** What was wrong with the others. */
  rejections: string[]
}

export const blocksOf = (content: string | Block[] = []): Block[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content

/** `JSON.stringify` escapes no other ones. */
const HALF_CHARACTER = /(?<!\\)(?:\\\\)*\\ud[89a-f]/

const signatureOf = (thinking = '') => Buffer.from(thinking).toString('base64')

function faultOf(messages: Message[]): string | undefined {
  for (const [index, { content }] of messages.entries()) {
    if (content.length === 0) return `messages.${index}: content is empty`
    const answered = blocksOf(messages[index + 1]?.content).map(block => block.tool_use_id)
    for (const { type, id, thinking, signature } of blocksOf(content)) {
      if (type === 'tool_use' && !answered.includes(id)) return `messages.${index}: ${id} has no result`
      if (type === 'thinking' && signature !== signatureOf(thinking))
        return `messages.${index}: bad signature`
    }
  }
  return undefined
}

function lastResult(messages: Message[]): string {
  const result = blocksOf(messages.findLast(({ role }) => role === 'user')?.content).findLast(
    ({ type }) => type === 'tool_result',
  )
  return blocksOf(result?.content)
    .map(({ text }) => text)
    .join('\n')
}

export function sendEvent(response: ServerResponse, type: string, fields: object = {}): void {
  if (!response.headersSent) response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`)
}

export const refuse = (response: ServerResponse, status: number, message: string): void =>
  answerJSON(response, status, { type: 'error', error: { type: 'error', message } })

let lastId = 0

function stream(
  response: ServerResponse,
  model: string,
  { thinking, text, calls = [], hangs, stop }: Turn,
): void {
  let index = 0
  function block(content_block: object, deltas: object[]): void {
    sendEvent(response, 'content_block_start', { index, content_block })
    for (const delta of deltas) sendEvent(response, 'content_block_delta', { index, delta })
    if (!hangs) sendEvent(response, 'content_block_stop', { index: index++ })
  }
  const usage = { input_tokens: 1, output_tokens: 1 }
  sendEvent(response, 'message_start', {
    message: { id: `msg_${++lastId}`, type: 'message', role: 'assistant', model, content: [], usage },
  })
  if (thinking) {
    block({ type: 'thinking', thinking: '', signature: '' }, [
      ...pieces(thinking).map(piece => ({ type: 'thinking_delta', thinking: piece })),
      { type: 'signature_delta', signature: signatureOf(thinking) },
    ])
  }
  if (text)
    block(
      { type: 'text', text: '' },
      pieces(text).map(piece => ({ type: 'text_delta', text: piece })),
    )
  if (hangs) return
  for (const [name, input = {}] of calls) {
    const deltas = pieces(JSON.stringify(input)).map(partial_json => ({
      type: 'input_json_delta',
      partial_json,
    }))
    block({ type: 'tool_use', id: `toolu_${++lastId}`, name, input: {} }, deltas)
  }
  const stop_reason = stop ?? (calls.length > 0 ? 'tool_use' : 'end_turn')
  sendEvent(response, 'message_delta', { delta: { stop_reason, stop_sequence: null }, usage })
  sendEvent(response, 'message_stop')
  response.end()
}

export async function startClaude(key = CLAUDE_KEY): Promise<Claude> {
  const server = await serve(({ method, url = '', headers }, text, response) => {
    if (method !== 'POST' || url.split('?')[0] !== '/v1/messages') return refuse(response, 404, 'Not found')
    const given = headers['x-api-key'] ?? headers.authorization?.replace('Bearer ', '')
    if (given !== key) return refuse(response, 401, `invalid key ${given}`)
    const body = JSON.parse(text) as ClaudeRequest['body']
    const fault = HALF_CHARACTER.test(text) ? 'no valid JSON: half a character' : faultOf(body.messages)
    if (fault) {
      claude.rejections.push(fault)
      return refuse(response, 400, fault)
    }
    claude.requests.push({ headers, body })
    const turn = nextTurn(claude.plan, lastResult(body.messages))
    return turn.raw ? turn.raw(response) : stream(response, body.model, turn)
  })
  const claude: Claude = { ...server, plan: [], requests: [], rejections: [] }
  return claude
}
