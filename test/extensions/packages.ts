import { execFileSync } from 'node:child_process'
import { createHash, createSign, generateKeyPairSync, type KeyObject } from 'node:crypto'
import { cpSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deflateRawSync } from 'node:zlib'
import { findChromium } from '../../platform/engine/executable.ts'

/** Packages from Chromium's own packer, and such as it would never write, made as their formats are described. */

/** Signed with a new key. The folder is left to the end of the run, as Chromium's helpers may still write into it. */
export function packWithChromium(folder: string): Buffer {
  const work = mkdtempSync(join(tmpdir(), 'corvella-packer-'))
  const copy = join(work, 'extension')
  cpSync(folder, copy, { recursive: true })
  const switches = [`--pack-extension=${copy}`, `--user-data-dir=${join(work, 'data')}`]
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  execFileSync(findChromium()!, [...switches, ...asRoot], { stdio: 'ignore', timeout: 60_000 })
  return readFileSync(`${copy}.crx`)
}

export interface ZipEntry {
  name: string
  content: string | Buffer
  /** What the archive says of its size, in place of the truth. */
  declaredSize?: number
}

const numbers = (...fields: [value: number, bytes: 2 | 4][]): Buffer =>
  Buffer.concat(
    fields.map(([value, bytes]) => {
      const field = Buffer.alloc(bytes)
      field.writeUIntLE(value, 0, bytes)
      return field
    }),
  )

const UTF8_NAMES = 0x800
const DEFLATED = 8

export function zip(entries: ZipEntry[]): Buffer {
  const files: Buffer[] = []
  const directory: Buffer[] = []
  let offset = 0
  for (const { name, content, declaredSize = Buffer.byteLength(content) } of entries) {
    const path = Buffer.from(name)
    const packed = deflateRawSync(content)
    const facts = numbers(
      ...([20, UTF8_NAMES, DEFLATED, 0, 0].map(value => [value, 2]) as [number, 2][]),
      ...([0, packed.length, declaredSize].map(value => [value, 4]) as [number, 4][]),
      [path.length, 2],
      [0, 2],
    )
    const file = Buffer.concat([Buffer.from('PK\x03\x04'), facts, path, packed])
    const rest = numbers([0, 2], [0, 2], [0, 2], [0, 4], [offset, 4])
    directory.push(Buffer.from('PK\x01\x02'), numbers([20, 2]), facts, rest, path)
    files.push(file)
    offset += file.length
  }
  const list = Buffer.concat(directory)
  const count: [number, 2] = [entries.length, 2]
  const end = numbers([0, 2], [0, 2], count, count, [list.length, 4], [offset, 4], [0, 2])
  return Buffer.concat([...files, list, Buffer.from('PK\x05\x06'), end])
}

export interface Publisher {
  publicKey: Buffer
  privateKey: KeyObject
  /** Of the proof in a version 3 header: 2 for RSA, 3 for ECDSA. */
  field: 2 | 3
}

export function newPublisher(type: 'rsa' | 'ec' = 'rsa'): Publisher {
  const { publicKey, privateKey } =
    type === 'rsa'
      ? generateKeyPairSync('rsa', { modulusLength: 2048 })
      : generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const der = publicKey.export({ type: 'spki', format: 'der' })
  return { publicKey: der, privateKey, field: type === 'rsa' ? 2 : 3 }
}

const sign = (hash: string, { privateKey }: Publisher, message: Buffer) =>
  createSign(hash).update(message).sign(privateKey)

function varint(value: number): number[] {
  return value < 128 ? [value] : [(value % 128) + 128, ...varint(Math.floor(value / 128))]
}

export const field = (number: number, value: Buffer): Buffer =>
  Buffer.concat([Buffer.from([...varint(number * 8 + 2), ...varint(value.length)]), value])

/** With proofs of all these publishers; the first one's key makes the id. */
export function crx3(archive: Buffer, publishers: Publisher[], owner = publishers[0]!): Buffer {
  const signed = field(1, createHash('sha256').update(owner.publicKey).digest().subarray(0, 16))
  const message = Buffer.concat([
    Buffer.from('CRX3 SignedData\0'),
    numbers([signed.length, 4]),
    signed,
    archive,
  ])
  const proofs = publishers.map(publisher =>
    field(
      publisher.field,
      Buffer.concat([field(1, publisher.publicKey), field(2, sign('sha256', publisher, message))]),
    ),
  )
  const header = Buffer.concat([...proofs, field(10_000, signed)])
  return Buffer.concat([Buffer.from('Cr24'), numbers([3, 4], [header.length, 4]), header, archive])
}

export function crx2(archive: Buffer, publisher: Publisher): Buffer {
  const { publicKey } = publisher
  const signature = sign('sha1', publisher, archive)
  const head = numbers([2, 4], [publicKey.length, 4], [signature.length, 4])
  return Buffer.concat([Buffer.from('Cr24'), head, publicKey, signature, archive])
}
