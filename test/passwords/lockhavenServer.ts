import { randomUUID, webcrypto } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { argon2id } from 'hash-wasm'
import { listen } from '../support/listen.ts'

/** A stand-in for the Lockhaven server, written from its wire format with cryptography of its own. */

export const ACCOUNT = { email: 'ada@example.com', password: 'ﬁne-master-password', code: '314159' }
const KDF = { kdf: 'argon2id', memory: 65_536, iterations: 3, parallelism: 1 }

const { subtle } = webcrypto
const utf8 = (words: string) => new TextEncoder().encode(words)
const random = (size: number) => webcrypto.getRandomValues(new Uint8Array(size))
const base64 = (bytes: Uint8Array | ArrayBuffer) => Buffer.from(new Uint8Array(bytes)).toString('base64')

async function seal(raw: Uint8Array, bytes: Uint8Array, purpose: string): Promise<string> {
  const key = await subtle.importKey('raw', raw, 'AES-GCM', false, ['encrypt'])
  const iv = random(12)
  const sealed = await subtle.encrypt({ name: 'AES-GCM', iv, additionalData: utf8(purpose) }, key, bytes)
  return `v1.${base64(iv)}.${base64(sealed)}`
}

async function expand(master: Uint8Array, info: string): Promise<Uint8Array> {
  const key = await subtle.importKey('raw', master, 'HKDF', false, ['deriveBits'])
  const rule = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(32), info: utf8(info) }
  return new Uint8Array(await subtle.deriveBits(rule, key, 256))
}

interface Session {
  csrf: string
  stage: 'open' | 'needsCode' | 'signedIn'
}

type Answer = [status: number, body: object]

export interface LockhavenServer {
  address: string
  /** What the account is like; a test may change it. */
  rules: { needsCode: boolean; kdf: object; redirectsTo?: string }
  /** "POST /api/login 200" */
  log: string[]
  /** All headers and bodies that it was sent. */
  heard: string[]
  /** The keys that it must never hear, in base64. */
  keys: string[]
  /** Those that no logout has ended. */
  sessions: Map<string, Session>
  items: { id: string; data: string }[]
  add(entry: object): Promise<void>
  close(): void
}

export async function openLockhavenServer(): Promise<LockhavenServer> {
  const salt = random(16)
  const master = await argon2id({
    password: ACCOUNT.password.normalize('NFKC'),
    salt,
    memorySize: KDF.memory,
    iterations: KDF.iterations,
    parallelism: KDF.parallelism,
    hashLength: 32,
    outputType: 'binary',
  })
  const authHash = base64(await expand(master, 'lockhaven/auth/v1'))
  const wrapKey = await expand(master, 'lockhaven/wrap/v1')
  const vaultKey = random(32)
  const protectedKey = await seal(wrapKey, vaultKey, 'lockhaven/key/v1')

  function route(path: string, body: Record<string, string>, id: string, session: Session): Answer {
    switch (path) {
      case 'POST /api/prelogin':
        return [200, { salt: base64(salt), kdf: own.rules.kdf }]
      case 'POST /api/login':
        if (body.email !== ACCOUNT.email || body.auth_hash !== authHash) {
          return [422, { errors: { email: ['These credentials do not match.'] } }]
        }
        session.stage = own.rules.needsCode ? 'needsCode' : 'signedIn'
        session.csrf = randomUUID()
        return [200, { two_factor_required: own.rules.needsCode, csrf: session.csrf }]
      case 'POST /api/login/2fa':
        if (session.stage !== 'needsCode') return [401, {}]
        if (body.code !== ACCOUNT.code) return [422, { message: 'That code is not valid.' }]
        session.stage = 'signedIn'
        session.csrf = randomUUID()
        return [200, { csrf: session.csrf }]
      case 'GET /api/vault':
        return session.stage === 'signedIn'
          ? [200, { protected_key: protectedKey, items: own.items }]
          : [401, {}]
      case 'POST /api/logout':
        own.sessions.delete(id)
        return [200, {}]
      default:
        return [404, {}]
    }
  }

  function answer({ headers }: IncomingMessage, path: string, body: string): Answer {
    const id = /session=([\w-]+)/.exec(headers.cookie ?? '')?.[1] ?? ''
    const session = own.sessions.get(id)
    if (!session || headers['x-csrf-token'] !== session.csrf)
      return [419, { message: 'CSRF token mismatch.' }]
    return route(path, body ? JSON.parse(body) : {}, id, session)
  }

  const server = createServer(async (request, response) => {
    const path = `${request.method} ${request.url}`
    const body = await text(request)
    own.heard.push(JSON.stringify(request.headers), body)
    if (path === 'GET /') {
      const [id, csrf] = [randomUUID(), randomUUID()]
      own.sessions.set(id, { csrf, stage: 'open' })
      response.writeHead(200, {
        'Content-Type': 'text/html',
        'Set-Cookie': `session=${id}; HttpOnly; SameSite=Strict`,
      })
      response.end(`<!doctype html><meta name="csrf-token" content="${csrf}"><title>Lockhaven</title>`)
    } else if (path === 'POST /api/login' && own.rules.redirectsTo) {
      response.writeHead(307, { Location: own.rules.redirectsTo }).end()
    } else {
      const [status, data] = answer(request, path, body)
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(data))
    }
    own.log.push(`${path} ${response.statusCode}`)
  })
  const { port, close } = await listen(server)

  const own: LockhavenServer = {
    address: `http://127.0.0.1:${port}`,
    rules: { needsCode: false, kdf: KDF },
    log: [],
    heard: [],
    keys: [master, wrapKey, vaultKey].map(base64),
    sessions: new Map(),
    items: [],
    async add(entry) {
      const id = randomUUID()
      own.items.push({ id, data: await seal(vaultKey, utf8(JSON.stringify(entry)), `lockhaven/item/${id}`) })
    },
    close,
  }
  return own
}
