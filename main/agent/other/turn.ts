import { randomBytes } from 'node:crypto'
import type { OtherConfig } from '../../../messages/agent.ts'
import { isRecord } from '../../../messages/define.ts'
import { parseJSON } from '../../util/json.ts'
import { SYSTEM_PROMPT } from '../prompt.ts'
import type { Run } from '../sessions.ts'
import type { Tool } from '../tools/catalogue.ts'
import { otherFetch, readBody } from './server.ts'
import { type RawCall, readOllama, readOpenAI } from './streams.ts'
import { mayBeCall, textToolCall, trailingToolCall } from './textCalls.ts'
import { type OtherCall, type OtherMessage, toWireMessages } from './wire.ts'

const OTHER_EXTRA_PROMPT = `

Call tools through the tool-calling interface, one step at a time, with arguments that match each tool's schema. Use only element ids from the most recent read_page.`

/** The model of a run, and what it is offered. */
export interface OtherModel {
  config: OtherConfig
  key: string | undefined
  tools: Tool[]
}

export interface TurnCall extends OtherCall {
  /** The arguments were no JSON object. */
  badArgs: boolean
}

function toCall({ id, name, rawArgs }: RawCall): TurnCall {
  const given = rawArgs ?? {}
  const args = typeof given === 'string' ? parseJSON(given.trim() || '{}') : given
  return {
    id: id ?? `call_${randomBytes(6).toString('hex')}`,
    name,
    args: isRecord(args) ? args : {},
    badArgs: !isRecord(args),
  }
}

async function request({ config, key, tools }: OtherModel, history: OtherMessage[], signal: AbortSignal) {
  const isOllama = config.provider === 'ollama'
  const body = {
    model: config.model,
    messages: toWireMessages(config.provider, history, SYSTEM_PROMPT + OTHER_EXTRA_PROMPT),
    tools: tools.map(({ name, description, input_schema }) => ({
      type: 'function',
      function: { name, description, parameters: input_schema },
    })),
    stream: true,
    ...(isOllama && { options: { num_ctx: config.numCtx } }),
  }
  const response = await otherFetch(config, isOllama ? '/api/chat' : '/chat/completions', {
    body,
    signal,
    key,
  })
  return readBody(config, response, signal)
}

/** One turn of the model. Its thinking and its text go to the window as they come. */
export async function otherTurn(
  { signal, emit }: Run,
  model: OtherModel,
  history: OtherMessage[],
): Promise<{ text: string; calls: TurnCall[] }> {
  let text = ''
  let isHeld = true
  const read = model.config.provider === 'ollama' ? readOllama : readOpenAI
  const made = await read(await request(model, history, signal), {
    onThinking: piece => emit({ kind: 'thinking-delta', text: piece }),
    onText(piece) {
      text += piece
      if (isHeld && mayBeCall(text)) return
      emit({ kind: 'text-delta', text: isHeld ? text : piece })
      isHeld = false
    },
  })

  const names = model.tools.map(({ name }) => name)
  const written = made.length > 0 ? undefined : (isHeld ? textToolCall : trailingToolCall)(text, names)
  if (written)
    return { text: isHeld ? '' : text, calls: [toCall({ name: written.name, rawArgs: written.args })] }
  if (isHeld && text.trim()) emit({ kind: 'text-delta', text })
  return { text, calls: made.map(toCall) }
}
