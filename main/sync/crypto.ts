import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  hkdfSync,
  randomBytes,
  scrypt,
  timingSafeEqual,
} from 'node:crypto'
import { isRecord } from '../../messages/define.ts'
import { argon2id } from '../util/argon2.ts'
import { SyncError } from './errors.ts'

/**
 * All that sync encrypts. Every computer of an account, and whatever else reads its data, must do the same byte for
 * byte.
 */

const CIPHER = 'aes-256-gcm'
const KEY_SIZE = 32
const NONCE_SIZE = 12
const TAG_SIZE = 16
const SEAL_OVERHEAD = NONCE_SIZE + TAG_SIZE
/** Of one sealed item. */
const ITEM_MAX_BYTES = 65_536
/** What can be sealed in one item. */
export const LARGEST_PADDED = ITEM_MAX_BYTES - SEAL_OVERHEAD

const KEY_CHECK_TEXT = 'corvella-sync/key-check/v1'

export const DEFAULT_SCRYPT = { N: 2 ** 17, r: 8, p: 1 }

/** A server can neither make us derive a weak key, nor one that takes all memory. */
const KDF_LIMITS = {
  scrypt: { N: [2 ** 16, 2 ** 20], r: [8, 16], p: [1, 4] },
  argon2id: { m: [19_456, 1_048_576], t: [1, 10], p: [1, 8] },
} as const
const LEAST_SCRYPT_WORK = 2 ** 20
const MOST_SCRYPT_MEMORY = 2 ** 30
const SPARE_SCRYPT_MEMORY = 2 ** 26

export interface SubKeys {
  /** Seals items. */
  enc: Buffer
  /** Makes the items' ids. */
  mac: Buffer
  /** Makes the key check. */
  check: Buffer
}

/** `context` is no secret, but the box opens only with the same one. */
export function seal(key: Buffer, plaintext: Buffer, context: string): Buffer {
  const nonce = randomBytes(NONCE_SIZE)
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(Buffer.from(context))
  return Buffer.concat([nonce, cipher.update(plaintext), cipher.final(), cipher.getAuthTag()])
}

export function open(key: Buffer, box: Buffer, context: string): Buffer {
  if (box.length < SEAL_OVERHEAD) throw new Error('ciphertext too short')
  const decipher = createDecipheriv(CIPHER, key, box.subarray(0, NONCE_SIZE))
  decipher.setAAD(Buffer.from(context)).setAuthTag(box.subarray(-TAG_SIZE))
  const plaintext = decipher.update(box.subarray(NONCE_SIZE, -TAG_SIZE))
  decipher.final()
  return plaintext
}

/** The settings as numbers; nothing when one is missing or out of bounds. */
function withinLimits<Name extends string>(
  params: unknown,
  limits: Readonly<Record<Name, readonly [number, number]>>,
): Record<Name, number> | undefined {
  if (!isRecord(params)) return undefined
  const names = Object.keys(limits) as Name[]
  const isGood = names.every(name => {
    const value = params[name]
    return Number.isSafeInteger(value) && Number(value) >= limits[name][0] && Number(value) <= limits[name][1]
  })
  return isGood ? (params as Record<Name, number>) : undefined
}

function scryptParams(params: unknown): typeof DEFAULT_SCRYPT | undefined {
  const checked = withinLimits(params, KDF_LIMITS.scrypt)
  if (!checked) return undefined
  const { N, r, p } = checked
  const isPowerOfTwo = (N & (N - 1)) === 0
  return isPowerOfTwo && N * r * p >= LEAST_SCRYPT_WORK && 128 * N * r * p <= MOST_SCRYPT_MEMORY
    ? { N, r, p }
    : undefined
}

const refuse = (kdf: string, params: unknown) =>
  new SyncError(`unsupported kdf params for ${kdf}`, 0, { kdf, params })

/** The key that wraps the sync key. The passphrase is never tried with settings that are out of bounds. */
export async function deriveWrapKey(
  passphrase: string,
  salt: Buffer,
  kdf: string,
  params: unknown,
): Promise<Buffer> {
  const text = passphrase.normalize('NFKC')
  if (kdf === 'argon2id') {
    const cost = withinLimits(params, KDF_LIMITS.argon2id)
    if (!cost) throw refuse(kdf, params)
    return argon2id(text, salt, { memory: cost.m, iterations: cost.t, parallelism: cost.p })
  }
  if (kdf !== 'scrypt') throw new SyncError(`unsupported kdf: ${kdf}`, 0, { kdf })

  const cost = scryptParams(params)
  if (!cost) throw refuse(kdf, params)
  const maxmem = 128 * cost.N * cost.r * cost.p + SPARE_SCRYPT_MEMORY
  return new Promise((resolve, reject) => {
    scrypt(text, salt, KEY_SIZE, { ...cost, maxmem }, (error, key) => (error ? reject(error) : resolve(key)))
  })
}

export function subKeys(syncKey: Buffer): SubKeys {
  const derive = (purpose: string) =>
    Buffer.from(hkdfSync('sha256', syncKey, '', `corvella-sync/${purpose}/v1`, KEY_SIZE))
  return { enc: derive('enc'), mac: derive('mac'), check: derive('check') }
}

const hmac = (key: Buffer, text: string): Buffer => createHmac('sha256', key).update(text).digest()

/** Proves that a key is the account's, without showing it. */
export const keyCheck = ({ check }: Pick<SubKeys, 'check'>): Buffer => hmac(check, KEY_CHECK_TEXT)

export const isKeyCheck = (keys: Pick<SubKeys, 'check'>, expected: Buffer): boolean =>
  expected.length === KEY_SIZE && timingSafeEqual(keyCheck(keys), expected)

export const itemId = ({ mac }: Pick<SubKeys, 'mac'>, collection: string, key: string): string =>
  hmac(mac, `${collection}|${key}`).toString('base64url')

export const wrapAad = (email: string): string => `corvella-sync/wrap/v1|${email}`

/** Keeps the server from moving an item to another place, or from bringing one back after a change of the key. */
export const itemAad = (keyGen: number, collection: string, id: string): string =>
  `corvella-sync/item/v1|${keyGen}|${collection}|${id}`

/** Hides an item's exact length. */
export function paddedLength(length: number): number {
  const step = length <= 4096 ? 256 : 2 ** Math.ceil(Math.log2(length)) / 8
  const padded = Math.max(Math.ceil(length / step) * step, step)
  return Math.max(Math.min(padded, LARGEST_PADDED), length)
}
