import { createHash } from 'node:crypto'
import { resolve } from 'node:path'

/** The first half of the key's hash, with the letters a to p for digits. */
export function idFromKey(key: Uint8Array): string {
  const digits = createHash('sha256').update(key).digest('hex').slice(0, 32)
  return digits.replace(/./g, digit => 'abcdefghijklmnop'[Number.parseInt(digit, 16)]!)
}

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

export const unpackedIdForPath = (folder: string): string => idFromKey(keyOfPath(folder))

export const expectedUnpackedId = (folder: string, manifest: { key?: unknown }): string =>
  idFromKey(keyOf(folder, manifest))
