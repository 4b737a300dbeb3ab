import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import { isRecord } from '../../../messages/define.ts'
import { type Argon2Cost, argon2id } from '../../util/argon2.ts'

/** The vault's own formats, byte for byte: what its site has encrypted is opened here. */

const CIPHER = 'aes-256-gcm'
const TAG_SIZE = 16
const UNSUPPORTED = 'Unsupported key-derivation settings.'

const isWithin = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most

/** A server can neither make us derive a weak key, nor one that takes all memory. */
export function lhCheckKdf(kdf: unknown): Argon2Cost {
  if (!isRecord(kdf) || kdf.kdf !== 'argon2id') throw new Error(UNSUPPORTED)
  const { memory, iterations, parallelism } = kdf
  if (isWithin(memory, 65_536, 1_048_576) && isWithin(iterations, 3, 20) && isWithin(parallelism, 1, 16)) {
    return { memory, iterations, parallelism }
  }
  throw new Error(UNSUPPORTED)
}

/** The salt is base64. */
export async function lhArgon(secret: string, salt: unknown, cost: Argon2Cost): Promise<Buffer> {
  const bytes = Buffer.from(typeof salt === 'string' ? salt : '', 'base64')
  if (bytes.length !== 16) throw new Error(UNSUPPORTED)
  return argon2id(secret.normalize('NFKC'), bytes, cost)
}

export const lhHkdf = (masterKey: Buffer, info: string): Buffer =>
  Buffer.from(hkdfSync('sha256', masterKey, Buffer.alloc(32), info, 32))

/** `purpose` names what is sealed: an envelope opens only as the same thing. */
export function lhSeal(key: Buffer, bytes: Buffer, purpose: string): string {
  const iv = randomBytes(12)
  const cipher = createCipheriv(CIPHER, key, iv).setAAD(Buffer.from(purpose))
  const sealed = Buffer.concat([cipher.update(bytes), cipher.final(), cipher.getAuthTag()])
  return `v1.${iv.toString('base64')}.${sealed.toString('base64')}`
}

export function lhOpen(key: Buffer, envelope: unknown, purpose: string): Buffer {
  const [version, iv = '', text = '', ...more] = String(envelope).split('.')
  const sealed = Buffer.from(text, 'base64')
  if (version !== 'v1' || more.length > 0 || sealed.length < TAG_SIZE)
    throw new Error('Unknown ciphertext format.')
  const decipher = createDecipheriv(CIPHER, key, Buffer.from(iv, 'base64'))
  decipher.setAAD(Buffer.from(purpose)).setAuthTag(sealed.subarray(-TAG_SIZE))
  const bytes = decipher.update(sealed.subarray(0, -TAG_SIZE))
  decipher.final()
  return bytes
}

/** Overwrites secret bytes once they have been used. */
export function useOnce<Result>(bytes: Buffer, use: (bytes: Buffer) => Result): Result {
  try {
    return use(bytes)
  } finally {
    bytes.fill(0)
  }
}
