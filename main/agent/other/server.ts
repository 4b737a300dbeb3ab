import type { ModelEntry, OtherConfig } from '../../../messages/agent.ts'
import { swallow } from '../../../platform/debug.ts'
import { asList, asRecord, asText, parseJSON } from '../../util/json.ts'
import { privateMode } from '../engineChoice.ts'
import { withoutKey } from '../failures.ts'
import { checkBaseUrl, isLocalHost, privateRefusal, serverAddress } from './addresses.ts'

const MAX_DETAIL = 300
const MAX_OLLAMA_MODELS = 60
const MAX_MODELS = 1000
/** OpenRouter asks programs to name themselves. */
const OPENROUTER_HEADERS = { 'HTTP-Referer': 'https://corvella.invalid', 'X-Title': 'Corvella' }

interface RequestOptions {
  /** Makes it a POST. */
  body?: object
  signal: AbortSignal
  key?: string | undefined
}

export const privateBlocks = ({ baseUrl }: OtherConfig): string | undefined =>
  privateMode() ? privateRefusal(baseUrl) : undefined

export const cannotUseTools = (model: string, advice = ''): string =>
  `The model "${model}" cannot use tools, so it cannot drive the browser. Pick a model with tool support, such as qwen3, llama3.1, llama3.2 or mistral-nemo${advice}.`

const isHttpTimeout = (error: unknown) => asText(asRecord(asRecord(error).cause).code).includes('TIMEOUT')

function noAnswer(config: OtherConfig, error: unknown): string {
  if (isHttpTimeout(error)) {
    return 'The model took too long to start answering. On a slow computer, pick a smaller model or a smaller memory size.'
  }
  const base = serverAddress(config)
  if (config.provider !== 'ollama') return `Could not reach ${base}.`
  const advice = isLocalHost(new URL(base).hostname)
    ? 'Is Ollama running? Start the Ollama app.'
    : 'On that computer, set OLLAMA_HOST=0.0.0.0, restart Ollama, and allow port 11434 in its firewall.'
  return `Could not reach ${base}. ${advice}`
}

/** Gives the body as it comes. Of a connection that is lost on the way, Node says no more than "terminated". */
export async function* readBody(config: OtherConfig, response: Response, signal: AbortSignal) {
  try {
    // The types of the DOM, which stand in for Node's here, do not know that a stream can be iterated.
    yield* (response.body ?? []) as AsyncIterable<Uint8Array>
  } catch (error) {
    if (signal.aborted) throw error
    const what = isHttpTimeout(error)
      ? 'The model fell silent'
      : `The connection to ${serverAddress(config)} was lost`
    throw new Error(`${what} in the middle of its answer.`)
  }
}

function refusal(
  { provider, model }: OtherConfig,
  status: number,
  body: string,
  key: string | undefined,
): string {
  const { error, message } = asRecord(parseJSON(body))
  const said = asText(asRecord(error).message) || asText(error) || asText(message) || body
  const detail = withoutKey(said, key).slice(0, MAX_DETAIL)
  if (status === 401 || status === 403) return `The server refused the API key (${status}). ${detail}`
  if (status === 404 && provider === 'ollama' && /model/i.test(detail)) {
    return `Ollama does not have the model "${model}". Run: ollama pull ${model}`
  }
  if (/does not support tools|tool.*not supported/i.test(detail)) return cannotUseTools(model)
  return `The AI server answered ${status}: ${detail}`
}

/** Gives a successful answer. Fails with a sentence for the user, or with the signal's own reason. */
export async function otherFetch(
  config: OtherConfig,
  path: string,
  { body, signal, key }: RequestOptions,
): Promise<Response> {
  const base = serverAddress(config)
  const { hostname } = checkBaseUrl(base)
  const response = await fetch(base + path, {
    method: body ? 'POST' : 'GET',
    body: body && JSON.stringify(body),
    headers: {
      'Content-Type': 'application/json',
      ...(key && { Authorization: `Bearer ${key}` }),
      ...(/(^|\.)openrouter\.ai$/.test(hostname) && OPENROUTER_HEADERS),
    },
    // A local server could pass the request on to the internet.
    redirect: privateMode() ? 'manual' : 'follow',
    signal,
  }).catch(error => {
    throw signal.aborted ? error : new Error(noAnswer(config, error))
  })
  if (response.ok) return response
  throw new Error(refusal(config, response.status, await response.text().catch(() => ''), key))
}

export async function fetchJSON(...request: Parameters<typeof otherFetch>): Promise<Record<string, unknown>> {
  const answer = parseJSON(await (await otherFetch(...request)).text())
  if (answer === undefined) throw new Error('The server did not answer with JSON. Check the server address.')
  return asRecord(answer)
}

/** Such as "tools" and "vision"; nothing when Ollama does not tell. */
export async function ollamaCapabilities(
  config: OtherConfig,
  model: string,
  signal: AbortSignal,
): Promise<unknown[] | undefined> {
  const answer = await fetchJSON(config, '/api/show', { body: { model }, signal }).catch(swallow)
  return Array.isArray(answer?.capabilities) ? answer.capabilities : undefined
}

export async function ollamaModels(config: OtherConfig): Promise<string[]> {
  const { models } = await fetchJSON(config, '/api/tags', { signal: AbortSignal.timeout(8000) })
  return asList(models)
    .map(model => asText(asRecord(model).name))
    .filter(Boolean)
}

export async function listOtherModels(config: OtherConfig, key: string | undefined): Promise<ModelEntry[]> {
  if (config.provider === 'ollama') {
    const describe = async (id: string) => {
      const can = await ollamaCapabilities(config, id, AbortSignal.timeout(8000))
      return { id, tools: can?.includes('tools') ?? null, vision: can?.includes('vision') ?? null }
    }
    return Promise.all((await ollamaModels(config)).slice(0, MAX_OLLAMA_MODELS).map(describe))
  }
  const { data, models } = await fetchJSON(config, '/models', { signal: AbortSignal.timeout(15_000), key })
  return asList(Array.isArray(data) ? data : models)
    .map(asRecord)
    .map(({ id, name }) => String(id || name || '').replace(/^models\//, ''))
    .filter(Boolean)
    .slice(0, MAX_MODELS)
    .map(id => ({ id, tools: null, vision: null }))
}
