import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../protocol/session.ts'
import { redirectOf } from '../responses.ts'
import { withinLimit } from '../timeLimit.ts'
import { runInExtension } from './ownExtension.ts'

export interface Resource {
  status: number
  /** The address that answered, after all redirects. */
  url: string
  /** The addresses that redirected, in order. */
  hops: string[]
  /** As the server calls it, without parameters: "image/png"; it may be wrong. */
  type: string
  /** Empty when it was handed over in pieces, and for a status outside 200 to 299. */
  body: Buffer
}

export interface ResourceLimits {
  /** In bytes. */
  size: number
  /** In milliseconds, for all of it. */
  time: number
}

export interface LoadOptions extends ResourceLimits {
  /** How long the server may send nothing, in milliseconds. */
  silence?: number
  /**
   * "force-cache" takes a copy of any age, "no-store" neither takes nor leaves one. Else the server is asked whether a
   * copy still holds.
   */
  cache?: 'force-cache' | 'no-store'
  /** Asked before each redirect is followed. */
  mayFollow?(url: string): boolean
  /** Takes the body as it arrives; the next piece waits for it. `total` is 0 when the server names no size. */
  onPiece?(piece: Buffer, total: number): void | Promise<void>
}

const FAILURES = {
  time: 'The server did not answer in time.',
  size: 'The answer of the server is too large.',
  redirect: 'The server redirected to an address that is not allowed.',
  loop: 'The server redirected too often.',
  network: 'The server could not be reached.',
  interrupted: 'The server broke off its answer.',
}

export class LoadError extends Error {
  readonly reason: keyof typeof FAILURES
  constructor(reason: LoadError['reason']) {
    super(FAILURES[reason])
    this.name = 'LoadError'
    this.reason = reason
  }
}

/** Loads addresses for the browser itself: through the engine's proxy and cache, without the cookies of any site. */
export type ResourceLoader = (url: string, options: LoadOptions) => Promise<Resource>

interface Head {
  status: number
  type: string
  total: number
  movedTo: string | null
}

const MAX_HOPS = 20
/** Whoever loads something sets a shorter limit. */
const LONGEST_SILENCE = 120_000
const MOVED_TO = 'x-moved-to'

const SCRIPT = `
  const loads = new Map()
  const start = async (id, url, cache) => {
    const load = { over: new AbortController() }
    loads.set(id, load)
    const options = { credentials: 'omit', cache, redirect: 'error', referrerPolicy: 'no-referrer' }
    const { status, headers, body } = await fetch(url, { ...options, signal: load.over.signal })
    load.reader = body?.getReader()
    const type = (headers.get('content-type') ?? '').split(';')[0].trim().toLowerCase()
    return { status, type, total: Number(headers.get('content-length')) || 0, movedTo: headers.get('${MOVED_TO}') }
  }
  const read = async id => (await loads.get(id).reader?.read())?.value?.toBase64() ?? null
  const end = id => {
    loads.get(id)?.over.abort()
    loads.delete(id)
  }`

/** A script never learns where a redirect leads. So it gets an ordinary answer in its place, which says so. */
async function revealRedirects(session: Session): Promise<void> {
  session.on('Fetch.requestPaused', paused => {
    const { requestId } = paused
    const value = redirectOf(paused)
    if (value === undefined) return session.tell('Fetch.continueRequest', { requestId })
    const responseHeaders = [{ name: MOVED_TO, value }]
    session.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body: '' })
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*', requestStage: 'Response' }] })
}

function nextHop(from: string, movedTo: string, { mayFollow }: LoadOptions): string {
  const to = URL.canParse(movedTo, from) ? new URL(movedTo, from).href : ''
  if (!/^https?:/.test(to) || mayFollow?.(to) === false) throw new LoadError('redirect')
  return to
}

export function createResourceLoader(engine: Engine, folder: string): ResourceLoader {
  const loader = runInExtension(engine, {
    name: 'loader',
    folder,
    manifest: { host_permissions: ['<all_urls>'] },
    script: SCRIPT,
    callLimit: LONGEST_SILENCE,
    onStart: revealRedirects,
  })
  let lastId = 0
  /** The first request after a start can fail though the server is there: it is made once more. */
  let hasWorked = false

  return async (address, options) => {
    const deadline = Date.now() + options.time
    const hops: string[] = []

    async function call<Answer>(name: 'start' | 'read', ...args: (string | number)[]): Promise<Answer> {
      const limit = Math.min(deadline - Date.now(), options.silence ?? options.time)
      const answer = await withinLimit(loader.call(name, ...args), limit).catch(error => {
        swallow(error)
        throw new LoadError(name === 'start' ? 'network' : 'interrupted')
      })
      if (answer === undefined) throw new LoadError('time')
      return answer as Answer
    }

    async function readBody(id: number, total: number): Promise<Buffer> {
      if (total > options.size) throw new LoadError('size')
      const pieces: Buffer[] = []
      for (let size = 0; ; ) {
        const text = await call<string | null>('read', id)
        if (text === null) return Buffer.concat(pieces)
        const piece = Buffer.from(text, 'base64')
        size += piece.length
        if (size > options.size) throw new LoadError('size')
        if (options.onPiece) await options.onPiece(piece, total)
        else pieces.push(piece)
      }
    }

    for (let url = address; hops.length <= MAX_HOPS; ) {
      const id = ++lastId
      try {
        const begin = () => call<Head>('start', id, url, options.cache ?? 'no-cache')
        const { status, type, total, movedTo } = await begin().catch(error => {
          if (hasWorked || error.reason !== 'network') throw error
          return begin()
        })
        hasWorked = true
        if (movedTo === null) {
          const body = status >= 200 && status < 300 ? await readBody(id, total) : Buffer.alloc(0)
          return { status, url, hops, type, body }
        }
        hops.push(url)
        url = nextHop(url, movedTo, options)
      } finally {
        loader.call('end', id).catch(swallow)
      }
    }
    throw new LoadError('loop')
  }
}
