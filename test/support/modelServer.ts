import type { ServerResponse } from 'node:http'
import { setImmediate as nextLoop } from 'node:timers/promises'
import { answerJSON, type LocalServer, nextTurn, type Plan, pieces, serve, type Turn } from './modelPlan.ts'

interface Chat {
  model: string
  stream?: boolean
  messages: { role: string; content: unknown; images?: string[] }[]
  tools?: { function: { name: string } }[]
  options?: object
}

/** Stands in for Ollama, and under "/v1" for an OpenAI-compatible server that wants a key. */
export interface ModelServer extends LocalServer {
  plan: Plan
  requests: { path: string; key: string | undefined; body: Chat }[]
}

export const MODEL_SERVER_KEY = 'dummy-key-for-the-model-server'

const CAPABILITIES: Record<string, string[]> = {
  chatty: ['completion'],
  able: ['completion', 'tools', 'vision'],
}

/** In pieces that end within lines and within characters. */
async function trickle(response: ServerResponse, lines: string[]): Promise<void> {
  const bytes = Buffer.from(lines.join(''))
  for (let start = 0; start < bytes.length; start += 7) {
    response.write(bytes.subarray(start, start + 7))
    await nextLoop()
  }
  response.end()
}

function ollamaLines({ thinking, text, calls = [] }: Turn): string[] {
  const messages = [
    ...pieces(thinking).map(piece => ({ thinking: piece })),
    ...pieces(text).map(content => ({ content })),
    ...calls.map(([name, input = {}]) => ({ tool_calls: [{ function: { name, arguments: input } }] })),
  ]
  return [...messages.map(message => `${JSON.stringify({ message, done: false })}\n`), '{"done":true}']
}

function openAILines({ thinking, text, calls = [] }: Turn): string[] {
  const fragments = calls.flatMap(([name, input = {}], index) => [
    { index, id: `id_${index}`, function: { name } },
    ...pieces(typeof input === 'string' ? input : JSON.stringify(input)).map(piece => ({
      index,
      function: { arguments: piece },
    })),
  ])
  const deltas = [
    ...pieces(thinking).map(reasoning_content => ({ reasoning_content })),
    ...pieces(text).map(content => ({ content })),
    ...fragments.map(fragment => ({ tool_calls: [fragment] })),
  ]
  const events = deltas.map(delta => `data: ${JSON.stringify({ choices: [{ delta }] })}\n\n`)
  return [': waiting\n\n', ...events, 'data: [DONE]\n\n']
}

export async function startModelServer(): Promise<ModelServer> {
  const server = await serve(({ url: path = '', headers }, text, response) => {
    const body = JSON.parse(text || '{}') as Chat
    const key = headers.authorization?.replace('Bearer ', '')
    models.requests.push({ path, key, body })
    const names = Object.keys(CAPABILITIES)
    const capabilities = CAPABILITIES[body.model]
    if (path.startsWith('/v1/') && key !== MODEL_SERVER_KEY) {
      return answerJSON(response, 401, { error: { message: `Incorrect key: ${key}` } })
    }
    if (path === '/api/tags') return answerJSON(response, 200, { models: names.map(name => ({ name })) })
    if (path === '/v1/models')
      return answerJSON(response, 200, { data: names.map(id => ({ id: `models/${id}` })) })
    if (!capabilities) return answerJSON(response, 404, { error: `model '${body.model}' not found` })
    if (path === '/api/show') return answerJSON(response, 200, { capabilities })
    if (body.stream === false) return answerJSON(response, 200, { choices: [{ message: { content: 'OK' } }] })
    if (!capabilities.includes('tools')) {
      return answerJSON(response, 400, { error: { message: `${body.model} does not support tools` } })
    }
    const turn = nextTurn(models.plan, String(body.messages.findLast(({ role }) => role === 'tool')?.content))
    if (turn.raw) return turn.raw(response)
    return trickle(response, path === '/api/chat' ? ollamaLines(turn) : openAILines(turn))
  })
  const models: ModelServer = { ...server, plan: [], requests: [] }
  return models
}
