import { randomBytes } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isRecord } from '../../messages/define.ts'
import type { Collection, SyncDevice } from '../../messages/sync.ts'
import { parseJSON } from '../util/json.ts'
import {
  type KeyRecord,
  type Page,
  readDevices,
  readInfo,
  readKeyRecord,
  readPage,
  readRevision,
  readSignIn,
  readVersion,
  type SealedItem,
  type SignInAnswer,
} from './answers.ts'
import {
  DEFAULT_SCRYPT,
  deriveWrapKey,
  isKeyCheck,
  itemAad,
  itemId,
  keyCheck,
  open,
  paddedLength,
  type SubKeys,
  seal,
  subKeys,
  wrapAad,
} from './crypto.ts'
import {
  abortError,
  KeyChangedError,
  KeyCheckError,
  SyncError,
  UnreachableError,
  WrongPassphraseError,
} from './errors.ts'
import { type Clock, HOUR } from './records.ts'

export type { KeyRecord, SignInAnswer } from './answers.ts'

export interface PulledRecord {
  id: string
  /** Null for a deletion that a change of the sync key has left. */
  key: unknown
  /** Absent for a deletion. */
  value?: unknown
  deleted: boolean
  /** In ms. */
  modified: number
}

export interface PushedRecord {
  key: string
  value?: unknown
  deleted?: boolean
  modified: number
}

export interface PullResult {
  /** In the order of the server. */
  records: PulledRecord[]
  cursor: number
  /** Why the server could not go on from the cursor, so that this is all it has. */
  resetReason: 'purged' | 'ahead' | null
  /** Rows that are not authentic for this key. */
  skippedIds: string[]
}

interface Request<Answer> {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  path: string
  /** JSON. */
  body?: string
  headers?: Record<string, string>
  /** Nothing for an answer of the wrong shape. */
  read(answer: unknown): Answer | undefined
}

/** What is sealed; spaces follow it. Other programs rely on the order. */
type Plaintext = { k: string; v: unknown; d: false; m: number } | { k: string | null; d: true; m: number }

export interface ClientOptions {
  serverUrl: string
  token?: string | null
  email?: string | null
  clock: Clock
  fetch: typeof fetch
}

export const PUSH_MAX_ITEMS = 500
export const PUSH_MAX_BYTES = 4 * 2 ** 20
const PULL_LIMIT = 1000
const LOGIN_TIMEOUT = 45_000
const REQUEST_TIMEOUT = 30_000
/** A page of the largest items has 90 MB. */
const ANSWER_MAX_BYTES = 2 ** 27
/** More than any account has: a server must not fill the memory. */
const PULL_MAX_ITEMS = 500_000
/** All pages of the browser wait meanwhile. */
const SEALED_AT_ONCE = 100

const isSuccess = (status: number) => status >= 200 && status < 300

/** An answer that can't be read counts as none at all. */
const anything = (answer: unknown): true | undefined => (answer === undefined ? undefined : true)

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

/** The account's own server: the one way to it. It holds token and keys in memory only. */
export class SyncClient {
  token: string | null
  email: string | null
  /** The account has a key record. */
  keysSet = false
  keyVersion = 0
  keyGen = 0
  syncKey: Buffer | null = null
  /** The time of the server's last answer, in ms. */
  serverTime: number | null = null
  /** Ends every request. */
  abortSignal: AbortSignal | null = null
  timeoutMs: number | null = null
  readonly #base: string
  readonly #clock: Clock
  readonly #fetch: typeof fetch
  #keys: SubKeys | null = null

  constructor({ serverUrl, token = null, email = null, clock, fetch }: ClientOptions) {
    this.#base = `${serverUrl.replace(/\/+$/, '')}/api/v1`
    this.token = token
    this.email = email
    this.#clock = clock
    this.#fetch = fetch
  }

  async #exchange(request: Omit<Request<unknown>, 'read'>): Promise<{ response: Response; text: string }> {
    const { method, path, body, headers } = request
    const isLogin = path === '/login' || path === '/auth/handoff'
    const stop = new AbortController()
    const limit = isLogin ? LOGIN_TIMEOUT : (this.timeoutMs ?? REQUEST_TIMEOUT)
    const dropTimer = this.#clock.after(limit, () => stop.abort())
    const { abortSignal } = this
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
      dropTimer()
    }
  }

  async #request<Answer>({ read, ...request }: Request<Answer>): Promise<Answer> {
    const { response, text } = await this.#exchange(request)
    const { status, headers } = response
    const answer = text === '' ? null : parseJSON(text)
    if (!isSuccess(status)) {
      const message = isRecord(answer) && typeof answer.error === 'string' ? answer.error : `HTTP ${status}`
      throw new SyncError(message, status, answer, headers.get('Retry-After'))
    }
    const result = read(answer)
    if (result === undefined) throw new SyncError(`HTTP ${status}`, status)
    this.serverTime = Date.parse(headers.get('Date') ?? '') || null
    return result
  }

  async #signIn(
    path: string,
    credentials: Record<string, string>,
    email: string | null,
  ): Promise<SignInAnswer> {
    const body = JSON.stringify(credentials)
    const answer = await this.#request({ method: 'POST', path, body, read: readSignIn })
    this.token = answer.token
    this.email = (answer.account.email ?? email)?.toLowerCase() ?? null
    this.keysSet = answer.keys_set
    return answer
  }

  /** `password` is the mailbox's. */
  login = (email: string, password: string, deviceName: string) =>
    this.#signIn('/login', { email, password, device_name: deviceName }, email)

  handoff = (code: string, verifier: string) =>
    this.#signIn('/auth/handoff', { handoff: code, verifier }, null)

  info = () => this.#request({ method: 'GET', path: '/info', read: readInfo })

  async logout(): Promise<void> {
    await this.#request({ method: 'POST', path: '/logout', read: anything })
    this.token = null
  }

  devices = (): Promise<SyncDevice[]> => this.#request({ method: 'GET', path: '/devices', read: readDevices })

  async revokeDevice(id: number): Promise<void> {
    await this.#request({ method: 'DELETE', path: `/devices/${id}`, read: anything })
  }

  async deleteAccount(): Promise<void> {
    const body = JSON.stringify({ confirm: this.email })
    await this.#request({ method: 'DELETE', path: '/account', body, read: anything })
    this.token = null
  }

  getKeys = (): Promise<KeyRecord> => this.#request({ method: 'GET', path: '/keys', read: readKeyRecord })

  useStoredKey(syncKey: Buffer, version: number, keyGen: number): void {
    this.#keys = subKeys(syncKey)
    this.syncKey = syncKey
    this.keyVersion = version
    this.keyGen = keyGen
    this.keysSet = true
  }

  get isLocked(): boolean {
    return !this.#keys
  }

  #needKeys(): SubKeys {
    if (!this.#keys) throw new Error('Sync is locked: call setupKeys() or unlock() first.')
    return this.#keys
  }

  async #wrap(passphrase: string, syncKey: Buffer, version: number, keyGen: number): Promise<string> {
    const salt = randomBytes(16)
    const wrapKey = await deriveWrapKey(passphrase, salt, 'scrypt', DEFAULT_SCRYPT)
    const record: KeyRecord = {
      kdf: 'scrypt',
      kdf_params: DEFAULT_SCRYPT,
      salt: salt.toString('base64'),
      wrapped_key: seal(wrapKey, syncKey, wrapAad(this.email ?? '')).toString('base64'),
      key_check: keyCheck(subKeys(syncKey)).toString('base64'),
      version,
      key_gen: keyGen,
    }
    return JSON.stringify(record)
  }

  /** Gives the sync key, and leaves the client as it is. */
  async openKeyRecord(passphrase: string, record: KeyRecord): Promise<Buffer> {
    const bytes = (text: string) => Buffer.from(text, 'base64')
    const wrapKey = await deriveWrapKey(passphrase, bytes(record.salt), record.kdf, record.kdf_params)
    let syncKey: Buffer
    try {
      syncKey = open(wrapKey, bytes(record.wrapped_key), wrapAad(this.email ?? ''))
    } catch {
      throw new WrongPassphraseError()
    }
    if (!isKeyCheck(subKeys(syncKey), bytes(record.key_check))) throw new KeyCheckError()
    return syncKey
  }

  /** The account's first sync key. */
  async setupKeys(passphrase: string): Promise<void> {
    const syncKey = randomBytes(32)
    const body = await this.#wrap(passphrase, syncKey, 1, 1)
    await this.#request({ method: 'PUT', path: '/keys', body, read: anything })
    this.useStoredKey(syncKey, 1, 1)
  }

  /** Replaces the record whose version the client knows with one for the client's key. */
  async changePassphrase(passphrase: string): Promise<void> {
    this.#needKeys()
    const version = this.keyVersion
    this.keyVersion = await this.#request({
      method: 'PUT',
      path: '/keys',
      body: await this.#wrap(passphrase, this.syncKey!, version + 1, this.keyGen),
      headers: { 'If-Match': String(version) },
      read: readVersion,
    })
  }

  itemId(collection: Collection, key: string): string {
    return itemId(this.#needKeys(), collection, key)
  }

  /** The item as it travels. */
  #seal(collection: Collection, id: string, plaintext: Plaintext): string {
    const json = Buffer.from(JSON.stringify(plaintext))
    const padded = Buffer.alloc(paddedLength(json.length), ' ')
    json.copy(padded)
    const box = seal(this.#needKeys().enc, padded, itemAad(this.keyGen, collection, id))
    return JSON.stringify({
      id,
      ciphertext: box.toString('base64'),
      deleted: plaintext.d,
      client_modified: Math.floor(plaintext.m / HOUR) * HOUR,
    })
  }

  async #pushBatch(collection: Collection, items: string[], sendKeyGen: boolean): Promise<void> {
    try {
      await this.#request({
        method: 'POST',
        path: `/collections/${collection}/items`,
        body: `{"items":[${items.join(',')}]}`,
        headers: sendKeyGen ? { 'X-Sync-Key-Gen': String(this.keyGen) } : {},
        read: readRevision,
      })
    } catch (error) {
      throw keyChange(error) ?? error
    }
  }

  /** Seals and sends batch by batch, so that a long list neither fills the memory nor stops the browser. */
  async #push<Item>(
    collection: Collection,
    items: readonly Item[],
    toRow: (item: Item) => [id: string, plaintext: Plaintext],
    sendKeyGen = true,
  ): Promise<void> {
    this.#needKeys()
    let batch: string[] = []
    let size = 0
    for (const item of items) {
      const sealed = this.#seal(collection, ...toRow(item))
      // All of it is ASCII; the comma counts too.
      const length = sealed.length + 1
      if (batch.length === PUSH_MAX_ITEMS || (batch.length > 0 && size + length > PUSH_MAX_BYTES)) {
        await this.#pushBatch(collection, batch, sendKeyGen)
        batch = []
        size = 0
      }
      batch.push(sealed)
      size += length
      if (batch.length % SEALED_AT_ONCE === 0) await nextTurn()
    }
    if (batch.length > 0) await this.#pushBatch(collection, batch, sendKeyGen)
  }

  /** With `sendKeyGen` the server takes the items only while the client's key is the account's. */
  push(collection: Collection, records: readonly PushedRecord[], { sendKeyGen = true } = {}): Promise<void> {
    const toRow = ({ key, value, deleted, modified }: PushedRecord): [string, Plaintext] => [
      this.itemId(collection, key),
      deleted ? { k: key, d: true, m: modified } : { k: key, v: value, d: false, m: modified },
    ]
    return this.#push(collection, records, toRow, sendKeyGen)
  }

  /** Deletes rows that only an earlier key opens. */
  removeRows(collection: Collection, ids: readonly string[]): Promise<void> {
    const m = this.#clock.now()
    return this.#push(collection, ids, id => [id, { k: null, d: true, m }])
  }

  /** Nothing for an item that is not authentic. */
  #open(collection: Collection, { id, ciphertext, deleted }: SealedItem): PulledRecord | undefined {
    try {
      const aad = itemAad(this.keyGen, collection, id)
      const plaintext = open(this.#needKeys().enc, Buffer.from(ciphertext, 'base64'), aad)
      const item: unknown = JSON.parse(plaintext.toString('utf8'))
      if (!isRecord(item) || item.d !== deleted || !Number.isSafeInteger(item.m)) return undefined
      return { id, key: item.k ?? null, value: item.v, deleted, modified: item.m as number }
    } catch {
      return undefined
    }
  }

  #getPage(collection: Collection, since: number): Promise<Page> {
    return this.#request({
      method: 'GET',
      path: `/collections/${collection}/items?since=${since}&limit=${PULL_LIMIT}`,
      read: answer => readPage(answer, since),
    })
  }

  /** All that has changed since the cursor. */
  async pull(collection: Collection, since = 0): Promise<PullResult> {
    this.#needKeys()
    const result: PullResult = { records: [], cursor: since, resetReason: null, skippedIds: [] }
    let page = await this.#getPage(collection, since)
    if (page.reset && since > 0) {
      result.resetReason = since < page.purgedRev ? 'purged' : 'ahead'
      result.cursor = 0
      page = await this.#getPage(collection, 0)
    }
    for (;;) {
      for (const [index, item] of page.items.entries()) {
        if (index % SEALED_AT_ONCE === 0) await nextTurn()
        const record = this.#open(collection, item)
        if (record) result.records.push(record)
        else result.skippedIds.push(item.id)
      }
      if (page.next === null) break
      if (result.records.length + result.skippedIds.length > PULL_MAX_ITEMS)
        throw new SyncError('HTTP 200', 200)
      result.cursor = page.next
      page = await this.#getPage(collection, page.next)
    }
    result.cursor = Math.max(page.latest, page.items.at(-1)?.rev ?? 0, result.cursor)
    if (result.skippedIds.length > 0) await this.#checkKeyGen()
    return result
  }

  async #checkKeyGen(): Promise<void> {
    const { key_gen } = await this.getKeys()
    if (key_gen !== this.keyGen) throw new KeyChangedError(key_gen)
  }
}

/** The server's refusal of items that are sealed with an earlier key. */
function keyChange(error: unknown): KeyChangedError | undefined {
  if (!(error instanceof SyncError) || error.status !== 409 || !isRecord(error.body)) return undefined
  const { current_key_gen } = error.body
  return typeof current_key_gen === 'number' ? new KeyChangedError(current_key_gen) : undefined
}
