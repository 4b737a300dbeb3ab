import { createHash, randomBytes } from 'node:crypto'
import { argv } from 'node:process'
import { fileURLToPath } from 'node:url'
import { type LocalServer, serve } from './modelPlan.ts'
import { answerSignOn, type SignOn } from './syncSignOn.ts'

export interface KeyRecord {
  kdf: string
  kdf_params: Record<string, number>
  salt: string
  wrapped_key: string
  key_check: string
  version: number
  key_gen: number
}

export interface Row {
  id: string
  ciphertext: string
  deleted: boolean
  client_modified: number
  rev: number
  storedAt: number
}

export interface StoredCollection {
  /** In the order of their revisions. */
  rows: Map<string, Row>
  latest: number
  /** Up to here, deletions are forgotten. */
  purged: number
  /** Revisions that were given out and then lost: a backup was put back. */
  gaps: { after: number; before: number }[]
}

export interface Device {
  id: number
  name: string
  created_at: string
  last_seen_at: string
}

export interface Account {
  email: string
  createdAt: string
  /** By their tokens. */
  devices: Map<string, Device>
  keys: KeyRecord | undefined
  collections: Record<string, StoredCollection>
}

export interface SyncRequest {
  method: string
  url: URL
  headers: Headers
  body: string
}

export interface Reply {
  status: number
  headers?: Record<string, string>
  /** Sent as JSON, a text as a page. */
  body?: unknown
}

/**
 * Stands between a client and the server: may answer in its place, alter or keep back its answer, or fail, which ends
 * the connection without one.
 */
export type Intervention = (request: SyncRequest, answer: () => Reply) => Reply | Promise<Reply>

/**
 * Stands in for the service that keeps what several computers share. It sees only what they send: sealed rows under
 * ids that say nothing.
 */
export interface SyncServer {
  /** Asks the server without a network. */
  fetch: typeof fetch
  handle(request: SyncRequest): Promise<Reply>
  /** Everything that was received, the newest last. */
  requests: SyncRequest[]
  accounts: Map<string, Account>
  /** Key records and rows that newer ones have replaced. */
  replaced: { keys: KeyRecord[]; rows: Map<string, Row> }
  intervene: Intervention | undefined
  /** Bytes that an account may store. */
  quota: number
  signOn: SignOn
  /** Forgets deletions that are older than this. */
  purge(age?: number): void
  backUp(): Map<string, Account>
  /** Puts a backup back, as after a broken disk. */
  restore(backup: Map<string, Account>): void
}

export const MAILBOX_PASSWORD = 'mailbox password'

const COLLECTIONS = [
  'history',
  'bookmarks',
  'tabs',
  'settings',
  'profile',
  'shortcuts',
  'extensions',
  'pagebot',
]
const HOUR = 3_600_000
const PURGE_AGE = 90 * 24 * HOUR
const BATCH_ITEMS = 500
/** The items and what is around them. */
const BATCH_BYTES = 4 * 1024 * 1024 + 1024
const ITEM_BYTES = 65_536
const PAGE_LIMIT = 1000

class Refusal extends Error {
  readonly status: number
  readonly details: object

  constructor(status: number, message: string, details: object = {}) {
    super(message)
    this.status = status
    this.details = details
  }
}

function insist(condition: unknown, status: number, message: string, details?: object): asserts condition {
  if (!condition) throw new Refusal(status, message, details)
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0
const bytesOf = (base64: unknown): number =>
  typeof base64 === 'string' && /^[A-Za-z0-9+/]+={0,2}$/.test(base64) && base64.length % 4 === 0
    ? Buffer.byteLength(base64, 'base64')
    : -1

function checkKeys(record: KeyRecord): void {
  const { kdf, kdf_params, salt, wrapped_key, key_check, version, key_gen } = record
  insist(kdf === 'scrypt' || kdf === 'argon2id', 400, 'Unknown kdf')
  insist(Object.values(kdf_params).every(isWhole), 400, 'Bad kdf_params')
  insist(bytesOf(salt) === 16 && bytesOf(wrapped_key) === 60 && bytesOf(key_check) === 32, 400, 'Bad key')
  insist(isWhole(version) && isWhole(key_gen), 400, 'Bad version')
}

function checkItem(item: Row): void {
  insist(/^[\w-]{43}$/.test(item.id), 400, 'Bad id')
  const size = bytesOf(item.ciphertext)
  insist(size >= 28 + 256 && size <= ITEM_BYTES, 400, 'Bad ciphertext')
  insist(typeof item.deleted === 'boolean', 400, 'Bad deletion')
  insist(isWhole(item.client_modified) && item.client_modified % HOUR === 0, 400, 'A time tells too much')
}

function newAccount(email: string, now: number): Account {
  const collections = COLLECTIONS.map(name => [name, { rows: new Map(), latest: 0, purged: 0, gaps: [] }])
  return {
    email,
    createdAt: new Date(now).toISOString(),
    devices: new Map(),
    keys: undefined,
    collections: Object.fromEntries(collections),
  }
}

const sizeOf = (account: Account): number =>
  Object.values(account.collections)
    .flatMap(({ rows }) => [...rows.values()])
    .reduce((sum, row) => sum + row.ciphertext.length, 0)

function page(collection: StoredCollection, since: number, limit: number) {
  const { rows, latest, purged, gaps } = collection
  const isLost =
    since > latest ||
    (since > 0 && since < purged) ||
    gaps.some(gap => since > gap.after && since < gap.before)
  const answer = { latest, reset: isLost, purged_rev: purged }
  if (isLost) return { ...answer, items: [], next: null }
  const items = []
  for (const { id, ciphertext, deleted, rev } of rows.values()) {
    if (rev <= since) continue
    if (items.length === limit) return { ...answer, items, next: items.at(-1)!.rev }
    items.push({ id, ciphertext, deleted, rev })
  }
  return { ...answer, items, next: null }
}

export function createSyncServer({ now = Date.now }: { now?(): number } = {}): SyncServer {
  let lastPurge = 0
  let lastDevice = 0

  /** The mailbox service behind the sign-in knows everybody by one password. */
  function enter(email: string, deviceName: unknown): Reply {
    const address = email.trim().toLowerCase()
    const account = server.accounts.get(address) ?? newAccount(address, now())
    server.accounts.set(address, account)
    const token = randomBytes(32).toString('base64url')
    const time = new Date(now()).toISOString()
    const device = { id: ++lastDevice, name: String(deviceName), created_at: time, last_seen_at: time }
    account.devices.set(token, device)
    const { createdAt, keys } = account
    return {
      status: 200,
      body: { token, account: { email: address, created_at: createdAt }, keys_set: Boolean(keys) },
    }
  }

  function redeem(code: string, verifier: string): Reply {
    const handoff = server.signOn.handoffs.get(code)
    server.signOn.handoffs.delete(code)
    const challenge = createHash('sha256').update(verifier).digest('base64url')
    insist(handoff && handoff.challenge === challenge, 401, 'The handoff is not valid')
    return enter(handoff.email, handoff.deviceName)
  }

  function putKeys(account: Account, record: KeyRecord, ifMatch: string | null): Reply {
    checkKeys(record)
    const { keys } = account
    if (ifMatch === null) insist(!keys, 409, 'A key record exists')
    else insist(keys && ifMatch === String(keys.version), 412, 'The key record has changed')
    const generations = keys ? [keys.key_gen, keys.key_gen + 1] : [1]
    insist(generations.includes(record.key_gen), 400, 'Bad key_gen')
    if (keys) server.replaced.keys.push(keys)
    account.keys = { ...record, version: (keys?.version ?? 0) + 1 }
    return { status: 200, body: { version: account.keys.version } }
  }

  function push(account: Account, collection: StoredCollection, request: SyncRequest): Reply {
    const keyGen = request.headers.get('x-sync-key-gen')
    const current_key_gen = account.keys?.key_gen
    insist(current_key_gen, 400, 'No key is set up')
    const isCurrent = keyGen === null || keyGen === String(current_key_gen)
    insist(isCurrent, 409, 'The sync key was changed', { current_key_gen })
    insist(Buffer.byteLength(request.body) <= BATCH_BYTES, 400, 'The batch is too large')
    const { items } = JSON.parse(request.body) as { items: Row[] }
    insist(items.length > 0 && items.length <= BATCH_ITEMS, 400, 'Too many items, or none')
    items.forEach(checkItem)
    if (server.quota < Number.POSITIVE_INFINITY) {
      const added = items.reduce((sum, item) => sum + item.ciphertext.length, 0)
      insist(sizeOf(account) + added <= server.quota, 413, 'The storage is full')
    }
    for (const { id, ciphertext, deleted, client_modified } of items) {
      const old = collection.rows.get(id)
      if (old) server.replaced.rows.set(id, old)
      collection.rows.delete(id)
      const rev = ++collection.latest
      collection.rows.set(id, { id, ciphertext, deleted, client_modified, rev, storedAt: now() })
    }
    return { status: 200, body: { rev: collection.latest } }
  }

  function answerDevice(account: Account, token: string, request: SyncRequest, place: string): Reply {
    const { method, url, headers, body } = request
    const { devices } = account
    const [, name = ''] = place.match(/^collections\/(\w+)\/items$/) ?? []
    const collection = account.collections[name]
    const done = { status: 200, body: {} }
    if (collection && method === 'POST') return push(account, collection, request)
    if (collection && method === 'GET') {
      const since = Number(url.searchParams.get('since'))
      const limit = Number(url.searchParams.get('limit'))
      insist(isWhole(since) && isWhole(limit) && limit > 0, 400, 'Bad cursor')
      return { status: 200, body: page(collection, since, Math.min(limit, PAGE_LIMIT)) }
    }
    if (place.startsWith('devices/') && method === 'DELETE') {
      const [revoked] = [...devices].find(([, { id }]) => place === `devices/${id}`) ?? []
      insist(revoked, 404, 'No such device')
      devices.delete(revoked)
      return done
    }
    switch (`${method} ${place}`) {
      case 'GET keys':
        insist(account.keys, 404, 'No key record')
        return { status: 200, body: account.keys }
      case 'PUT keys':
        return putKeys(account, JSON.parse(body) as KeyRecord, headers.get('if-match'))
      case 'GET devices': {
        const list = [...devices].map(([each, device]) => ({ ...device, current: each === token }))
        return { status: 200, body: { devices: list } }
      }
      case 'GET status':
        return { status: 200, body: { email: account.email, bytes: sizeOf(account) } }
      case 'POST logout':
        devices.delete(token)
        return done
      case 'DELETE account':
        insist((JSON.parse(body) as { confirm?: string }).confirm === account.email, 400, 'Not confirmed')
        server.accounts.delete(account.email)
        return done
    }
    throw new Refusal(404, 'Not found')
  }

  function answer(request: SyncRequest): Reply {
    const { method, url, headers, body } = request
    const place = url.pathname.match(/^\/api\/v1\/(.*)$/)?.[1]
    if (place === undefined) return answerSignOn(server.signOn, request)
    insist(headers.get('accept') === 'application/json', 406, 'Only JSON is spoken here')
    insist(!body || headers.get('content-type') === 'application/json', 415, 'Only JSON is heard here')
    if (now() - lastPurge > HOUR) server.purge()

    if (method === 'GET' && place === 'info') {
      insist(server.signOn.isOffered, 404, 'Not found')
      return { status: 200, body: { brimvale_sso: true } }
    }
    if (method === 'POST' && place === 'login') {
      const { email, password, device_name } = JSON.parse(body) as Record<string, string>
      insist(email && password === MAILBOX_PASSWORD, 401, 'Wrong address or password')
      return enter(email, device_name)
    }
    if (method === 'POST' && place === 'auth/handoff') {
      const { handoff = '', verifier = '' } = JSON.parse(body) as Record<string, string>
      return redeem(handoff, verifier)
    }
    const token = headers.get('authorization')?.replace(/^Bearer /, '') ?? ''
    const account = [...server.accounts.values()].find(({ devices }) => devices.has(token))
    insist(account, 401, 'Not signed in')
    account.devices.get(token)!.last_seen_at = new Date(now()).toISOString()
    return answerDevice(account, token, request, place)
  }

  function answerOrRefuse(request: SyncRequest): Reply {
    try {
      return answer(request)
    } catch (error) {
      if (error instanceof Refusal)
        return { status: error.status, body: { error: error.message, ...error.details } }
      return { status: 400, body: { error: `Not understood: ${error}` } }
    }
  }

  const server: SyncServer = {
    requests: [],
    accounts: new Map(),
    replaced: { keys: [], rows: new Map() },
    intervene: undefined,
    quota: Number.POSITIVE_INFINITY,
    signOn: { isOffered: true, failure: undefined, handoffs: new Map() },
    async handle(request) {
      server.requests.push(request)
      const once = () => answerOrRefuse(request)
      const { headers, ...reply } = await (server.intervene?.(request, once) ?? once())
      return { ...reply, headers: { date: new Date(now()).toUTCString(), ...headers } }
    },
    async fetch(input, init = {}) {
      const { method = 'GET', signal } = init
      const url = new URL(input instanceof Request ? input.url : input)
      signal?.throwIfAborted()
      const ended = new Promise<never>((_, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason), { once: true })
      })
      const request = { method, url, headers: new Headers(init.headers), body: String(init.body ?? '') }
      const reply = server.handle(request).catch(cause => {
        throw new TypeError('fetch failed', { cause })
      })
      const { status, headers, body } = await Promise.race([reply, ended])
      return new Response(textOf(body), { status, headers })
    },
    purge(age = PURGE_AGE) {
      lastPurge = now()
      for (const account of server.accounts.values()) {
        for (const collection of Object.values(account.collections)) {
          for (const { id, deleted, storedAt, rev } of collection.rows.values()) {
            if (!deleted || storedAt > now() - age) continue
            collection.rows.delete(id)
            collection.purged = Math.max(collection.purged, rev)
          }
        }
      }
    },
    backUp: () => structuredClone(server.accounts),
    restore(backup) {
      const lost = server.accounts
      server.accounts = structuredClone(backup)
      for (const [email, { collections }] of server.accounts) {
        for (const [name, collection] of Object.entries(collections)) {
          const before = Math.max(collection.latest, lost.get(email)?.collections[name]?.latest ?? 0) + 1
          collection.gaps.push({ after: collection.latest, before })
          collection.latest = before
        }
      }
    },
  }
  return server
}

const textOf = (body: unknown): string => (typeof body === 'string' ? body : JSON.stringify(body ?? ''))

/** The same server on loopback, where browsers reach it. */
export async function startSyncServer(port = 0): Promise<SyncServer & LocalServer> {
  const server = createSyncServer()
  const socket = await serve(async ({ method = '', url = '', headers }, body, response) => {
    const request = {
      method,
      url: new URL(url, `http://${headers.host}`),
      headers: new Headers(headers as Record<string, string>),
      body,
    }
    const reply = await server.handle(request).catch(() => undefined)
    if (!reply) return response.destroy()
    const type = typeof reply.body === 'string' ? 'text/html' : 'application/json'
    response.writeHead(reply.status, { 'content-type': type, ...reply.headers }).end(textOf(reply.body))
  }, port)
  return Object.assign(server, socket)
}

if (argv[1] === fileURLToPath(import.meta.url)) {
  const { address } = await startSyncServer(Number(argv[2] ?? 0))
  console.log(`CORVELLA_SYNC_URL=${address}, any mailbox with the password "${MAILBOX_PASSWORD}"`)
}
