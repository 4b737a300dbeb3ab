import { isRecord } from '../../messages/define.ts'
import { parseJSON } from '../util/json.ts'
import { abortError, SyncError, UnreachableError } from './errors.ts'
import type { Clock } from './records.ts'

export interface ConnectionOptions {
  serverUrl: string
  token?: string | null
  clock: Clock
  fetch: typeof fetch
}

export interface Request<Answer> {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  path: string
  /** JSON. */
  body?: string
  headers?: Record<string, string>
  /** Gives nothing for an answer of the wrong shape. */
  read(answer: unknown): Answer | undefined
}

const LOGIN_TIMEOUT = 45_000
const REQUEST_TIMEOUT = 30_000
/** A page of the largest items has 90 MB. */
const ANSWER_MAX_BYTES = 2 ** 27

async function readText(response: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    if (size > ANSWER_MAX_BYTES) throw new Error('The answer is too long')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}

/** Requests to the sync server, in the name of one device once it has a token. */
export class Connection {
  token: string | null
  /** Ends every request. */
  abortSignal: AbortSignal | null = null
  /** For requests that must not take as long as others. */
  timeoutMs: number | null = null
  /** In the server's last answer, in ms. */
  serverTime: number | null = null
  readonly #base: string
  readonly #clock: Clock
  readonly #fetch: typeof fetch

  constructor({ serverUrl, token = null, clock, fetch }: ConnectionOptions) {
    this.#base = `${serverUrl.replace(/\/+$/, '')}/api/v1`
    this.token = token
    this.#clock = clock
    this.#fetch = fetch
  }

  async #send(request: Omit<Request<unknown>, 'read'>): Promise<{ response: Response; text: string }> {
    const { method, path, body, headers } = request
    const { abortSignal } = this
    const stop = new AbortController()
    const isSignIn = path === '/login' || path === '/auth/handoff'
    const limit = isSignIn ? LOGIN_TIMEOUT : (this.timeoutMs ?? REQUEST_TIMEOUT)
    const dropLimit = this.#clock.after(limit, () => stop.abort())
    try {
      const response = await this.#fetch(this.#base + path, {
        method,
        body,
        headers: {
          Accept: 'application/json',
          ...(body !== undefined && { 'Content-Type': 'application/json' }),
          ...(this.token && { Authorization: `Bearer ${this.token}` }),
          ...headers,
        },
        // Password and token are for this server alone.
        redirect: 'manual',
        signal: abortSignal ? AbortSignal.any([abortSignal, stop.signal]) : stop.signal,
      })
      return { response, text: await readText(response) }
    } catch (error) {
      throw abortSignal?.aborted ? abortError() : new UnreachableError(error)
    } finally {
      dropLimit()
    }
  }

  async request<Answer>({ read, ...request }: Request<Answer>): Promise<Answer> {
    const { response, text } = await this.#send(request)
    const { status, headers } = response
    const answer = text === '' ? null : parseJSON(text)
    if (!response.ok) {
      const message = isRecord(answer) && typeof answer.error === 'string' ? answer.error : `HTTP ${status}`
      throw new SyncError(message, status, answer, headers.get('Retry-After'))
    }
    const result = read(answer)
    if (result === undefined) throw new SyncError(`HTTP ${status}`, status)
    this.serverTime = Date.parse(headers.get('Date') ?? '') || null
    return result
  }
}
