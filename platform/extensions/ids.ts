import { createHash } from 'node:crypto'
import { resolve } from 'node:path'

/** Its first 16 bytes, with the letters a to p for digits. */
export function idFromHash(hash: Uint8Array): string {
  const digits = Buffer.from(hash.subarray(0, 16)).toString('hex')
  return digits.replace(/./g, digit => 'abcdefghijklmnop'[Number.parseInt(digit, 16)]!)
}

export const idFromKey = (key: Uint8Array): string => idFromHash(createHash('sha256').update(key).digest())

function keyOfPath(folder: string): Buffer {
  const path = resolve(folder)
  if (process.platform !== 'win32') return Buffer.from(path)
  return Buffer.from(
    path.replace(/^[a-z](?=:)/, drive => drive.toUpperCase()),
    'utf16le',
  )
}

/** The engine hashes whatever a manifest's key holds: with its folder's path there, a copy keeps the original's id. */
export const keyOf = (folder: string, { key }: { key?: unknown }): Buffer =>
  typeof key === 'string' ? Buffer.from(key, 'base64') : keyOfPath(folder)

export const expectedUnpackedId = (folder: string, manifest: { key?: unknown }): string =>
  idFromKey(keyOf(folder, manifest))
