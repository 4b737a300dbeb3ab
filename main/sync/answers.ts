import { isRecord } from '../../messages/define.ts'
import type { SyncDevice } from '../../messages/sync.ts'
import { isCount } from './values.ts'

/**
 * What the server answers. Each reader gives nothing for an answer of another shape: a hotel's login page, for example,
 * is no success.
 */

/** An answer to a sign-in. */
export interface SignInAnswer {
  token: string
  account: { email: string | null; created_at: string | null }
  /** The account has a key record. */
  keys_set: boolean
}

/** The account's sync key, sealed with the user's passphrase. Bytes are in base64. */
export interface KeyRecord {
  kdf: string
  kdf_params: unknown
  salt: string
  wrapped_key: string
  key_check: string
  /** Goes up with each change of the record. */
  version: number
  /** Goes up with each new sync key. */
  key_gen: number
}

export interface SealedItem {
  id: string
  ciphertext: string
  deleted: boolean
  rev: number
}

export interface Page {
  items: SealedItem[]
  /** From where the next page goes on; null on the last one. */
  next: number | null
  latest: number
  /** The server can't go on from the cursor. */
  reset: boolean
  /** Up to here the server has forgotten deletions. */
  purgedRev: number
}

/** What a header can carry. */
const TOKEN = /^[\x21-\x7e]{1,4096}$/

const isText = (value: unknown): value is string => typeof value === 'string'
const textOrNull = (value: unknown): string | null =>
  isText(value) || typeof value === 'number' ? String(value) : null

export function readSignIn(answer: unknown): SignInAnswer | undefined {
  if (!isRecord(answer)) return undefined
  const { token, account, keys_set } = answer
  if (!isText(token) || !TOKEN.test(token) || typeof keys_set !== 'boolean') return undefined
  const { email, created_at } = isRecord(account) ? account : {}
  return { token, account: { email: textOrNull(email), created_at: textOrNull(created_at) }, keys_set }
}

export function readKeyRecord(answer: unknown): KeyRecord | undefined {
  if (!isRecord(answer)) return undefined
  const { kdf, kdf_params, salt, wrapped_key, key_check, version, key_gen = 1 } = answer
  return isText(kdf) &&
    isText(salt) &&
    isText(wrapped_key) &&
    isText(key_check) &&
    isCount(version) &&
    isCount(key_gen)
    ? { kdf, kdf_params, salt, wrapped_key, key_check, version, key_gen }
    : undefined
}

export const readVersion = (answer: unknown): number | undefined =>
  isRecord(answer) && isCount(answer.version) ? answer.version : undefined

export const readRevision = (answer: unknown): number | undefined =>
  isRecord(answer) && isCount(answer.rev) ? answer.rev : undefined

function readDevice(device: unknown): SyncDevice[] {
  if (!isRecord(device) || !isCount(device.id)) return []
  const { id, name, created_at, last_seen_at, current } = device
  return [
    {
      id,
      name: textOrNull(name) ?? '',
      created_at: textOrNull(created_at),
      last_seen_at: typeof last_seen_at === 'number' ? last_seen_at : textOrNull(last_seen_at),
      current: current === true,
    },
  ]
}

export const readDevices = (answer: unknown): SyncDevice[] | undefined =>
  isRecord(answer) && Array.isArray(answer.devices) ? answer.devices.flatMap(readDevice) : undefined

const isSealedItem = (item: unknown): item is SealedItem =>
  isRecord(item) &&
  isText(item.id) &&
  isText(item.ciphertext) &&
  typeof item.deleted === 'boolean' &&
  isCount(item.rev)

/** A page that leads on has rows, and leads forward: else a pull would never end. */
export function readPage(answer: unknown, since: number): Page | undefined {
  if (!isRecord(answer)) return undefined
  const { items, next = null, latest, reset, purged_rev } = answer
  if (!Array.isArray(items) || !items.every(isSealedItem) || !isCount(latest)) return undefined
  if (next !== null && !(isCount(next) && next > since && items.length > 0)) return undefined
  return { items, next, latest, reset: reset === true, purgedRev: isCount(purged_rev) ? purged_rev : 0 }
}

export const readInfo = (answer: unknown): Record<string, unknown> | undefined =>
  isRecord(answer) ? answer : undefined
