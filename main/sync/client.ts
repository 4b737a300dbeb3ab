import { randomBytes } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isRecord } from '../../messages/define.ts'
import type { Collection, SyncDevice } from '../../messages/sync.ts'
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
import { Connection, type ConnectionOptions, type Request } from './connection.ts'
import { itemAad, itemId, keyCheck, open, paddedLength, type SubKeys, seal, subKeys } from './crypto.ts'
import { isRefusal, KeyChangedError, SyncError, UnconfirmedError } from './errors.ts'
import { makeKeyRecord, openKeyRecord } from './keyRecord.ts'
import { type Clock, HOUR } from './records.ts'
import { eachInSlices } from './slices.ts'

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

interface PullResult {
  /** In the order of the server. */
  records: PulledRecord[]
  cursor: number
  /** Why the server could not go on from the cursor, so that this is all it has. */
  resetReason: 'purged' | 'ahead' | null
  /** Rows that are not authentic for this key. */
  skippedIds: string[]
}

/** What is sealed; spaces follow it. Other programs rely on the order. */
type Plaintext = { k: string; v: unknown; d: false; m: number } | { k: string | null; d: true; m: number }

const PUSH_MAX_ITEMS = 500
const PUSH_MAX_BYTES = 4 * 2 ** 20
const PULL_LIMIT = 1000
/** More than any account has: a server must not fill the memory. */
const PULL_MAX_ITEMS = 500_000
/** All pages of the browser wait meanwhile. */
const SEALED_AT_ONCE = 100

/** An answer that can't be read counts as none at all. */
const anything = (answer: unknown): true | undefined => (answer === undefined ? undefined : true)

/** Speaks with the server for one account. It holds token and keys in memory only. */
export class SyncClient extends Connection {
  email: string | null
  keyVersion = 0
  keyGen = 0
  syncKey: Buffer | null = null
  /** Of the key record of which nobody knows whether the server has it. */
  unconfirmedKey: string | null = null
  readonly #clock: Clock
  #keys: SubKeys | null = null

  constructor({ email = null, ...options }: ConnectionOptions & { email?: string | null }) {
    super(options)
    this.email = email
    this.#clock = options.clock
  }

  async #signIn(
    path: string,
    credentials: Record<string, string>,
    email: string | null,
  ): Promise<SignInAnswer> {
    const body = JSON.stringify(credentials)
    const answer = await this.request({ method: 'POST', path, body, read: readSignIn })
    this.token = answer.token
    this.email = (answer.account.email ?? email)?.toLowerCase() ?? null
    return answer
  }

  /** `password` is the mailbox's. */
  login = (email: string, password: string, deviceName: string) =>
    this.#signIn('/login', { email, password, device_name: deviceName }, email)

  handoff = (code: string, verifier: string) =>
    this.#signIn('/auth/handoff', { handoff: code, verifier }, null)

  info = () => this.request({ method: 'GET', path: '/info', read: readInfo })

  async logout(): Promise<void> {
    await this.request({ method: 'POST', path: '/logout', read: anything })
    this.token = null
  }

  devices = (): Promise<SyncDevice[]> => this.request({ method: 'GET', path: '/devices', read: readDevices })

  async revokeDevice(id: number): Promise<void> {
    await this.request({ method: 'DELETE', path: `/devices/${id}`, read: anything })
  }

  async deleteAccount(): Promise<void> {
    const body = JSON.stringify({ confirm: this.email })
    await this.request({ method: 'DELETE', path: '/account', body, read: anything })
    this.token = null
  }

  getKeys = (): Promise<KeyRecord> => this.request({ method: 'GET', path: '/keys', read: readKeyRecord })

  useStoredKey(syncKey: Buffer, version: number, keyGen: number): void {
    this.#keys = subKeys(syncKey)
    this.syncKey = syncKey
    this.keyVersion = version
    this.keyGen = keyGen
  }

  get isLocked(): boolean {
    return !this.#keys
  }

  /** Names the key without showing it. */
  get keyCheck(): string {
    return keyCheck(this.#needKeys()).toString('base64')
  }

  #needKeys(): SubKeys {
    if (!this.#keys) throw new Error('Sync is locked: call setupKeys() or unlock() first.')
    return this.#keys
  }

  /** Gives the sync key, and leaves the client as it is. */
  openKeyRecord = (passphrase: string, record: KeyRecord): Promise<Buffer> =>
    openKeyRecord(passphrase, record, this.email ?? '')

  /** Whether the server has a key record, of which it has not said so. */
  async #hasTaken({ wrapped_key }: KeyRecord): Promise<boolean> {
    try {
      return (await this.getKeys()).wrapped_key === wrapped_key
    } catch (error) {
      if (error instanceof SyncError && error.status === 404) return false
      this.unconfirmedKey = wrapped_key
      throw new UnconfirmedError(error)
    }
  }

  /** Wraps a sync key. Gives no answer where that was lost, and the server has the record all the same. */
  async #putKeys<Answer>(
    passphrase: string,
    keys: { syncKey: Buffer; version: number; keyGen: number },
    { headers, read }: Pick<Request<Answer>, 'headers' | 'read'>,
  ): Promise<Answer | undefined> {
    const record = await makeKeyRecord(passphrase, { ...keys, email: this.email ?? '' })
    try {
      return await this.request({ method: 'PUT', path: '/keys', body: JSON.stringify(record), headers, read })
    } catch (error) {
      if (isRefusal(error) || !(await this.#hasTaken(record))) throw error
      return undefined
    }
  }

  /** The account's first sync key. */
  async setupKeys(passphrase: string): Promise<void> {
    const syncKey = randomBytes(32)
    await this.#putKeys(passphrase, { syncKey, version: 1, keyGen: 1 }, { read: anything })
    this.useStoredKey(syncKey, 1, 1)
  }

  /** Replaces the record whose version the client knows with one for the client's key. */
  async changePassphrase(passphrase: string): Promise<void> {
    this.#needKeys()
    const { keyVersion, keyGen } = this
    const version = keyVersion + 1
    const request = { headers: { 'If-Match': String(keyVersion) }, read: readVersion }
    const answered = await this.#putKeys(passphrase, { syncKey: this.syncKey!, version, keyGen }, request)
    this.keyVersion = answered ?? version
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
      client_modified: Math.max(Math.floor(plaintext.m / HOUR) * HOUR, 0),
    })
  }

  async #pushBatch(collection: Collection, items: string[], sendKeyGen: boolean): Promise<void> {
    try {
      await this.request({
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
    return this.request({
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
      await eachInSlices(page.items, item => {
        const record = this.#open(collection, item)
        if (record) result.records.push(record)
        else result.skippedIds.push(item.id)
      })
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
