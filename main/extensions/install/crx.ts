import { createPublicKey, createVerify } from 'node:crypto'
import { idFromHash, idFromKey } from '../../../platform/extensions/ids.ts'

/** An extension as it travels: a signed header in front of a ZIP archive. */
export interface CrxPackage {
  version: 2 | 3
  id: string
  /** The publisher's, in DER form. */
  publicKey: Buffer
  zip: Buffer
}

interface Proof {
  publicKey: Buffer
  signature: Buffer
  keyType: 'rsa' | 'ec'
}

type Field = [number: number, value: number | Buffer]

const MAGIC = 'Cr24'
const SIGNED_PREFIX = 'CRX3 SignedData\0'
/** The fields of a version 3 header that hold proofs, each kind with its own type of key. */
const PROOF_FIELDS = new Map<number, Proof['keyType']>([
  [2, 'rsa'],
  [3, 'ec'],
])
const SIGNED_DATA_FIELD = 10_000

const NOT_SIGNED = 'The signature of the package does not match its content.'

/** The fields of a protocol buffer, in order. Those of a fixed length are passed over. */
export function readFields(bytes: Buffer): Field[] {
  const fields: Field[] = []
  let at = 0

  function take(length: number): Buffer {
    // An endless number is none, and fails too.
    if (!(at + length <= bytes.length)) throw new Error('Truncated CRX header')
    at += length
    return bytes.subarray(at - length, at)
  }

  function takeNumber(): number {
    for (let value = 0, factor = 1; ; factor *= 128) {
      const byte = take(1)[0]!
      value += (byte % 128) * factor
      if (byte < 128) return value
    }
  }

  while (at < bytes.length) {
    const key = takeNumber()
    const number = Math.floor(key / 8)
    switch (key % 8) {
      case 0:
        fields.push([number, takeNumber()])
        break
      case 1:
        take(8)
        break
      case 2:
        fields.push([number, take(takeNumber())])
        break
      case 5:
        take(4)
        break
      default:
        throw new Error('Unsupported CRX header')
    }
  }
  return fields
}

function bytesIn(fields: Field[], wanted: number): Buffer | undefined {
  const [, value] = fields.find(([number]) => number === wanted) ?? []
  return Buffer.isBuffer(value) ? value : undefined
}

function isSigned({ publicKey, signature, keyType }: Proof, hash: string, ...message: Buffer[]): boolean {
  try {
    const key = createPublicKey({ key: publicKey, format: 'der', type: 'spki' })
    const verify = createVerify(hash)
    for (const part of message) verify.update(part)
    return key.asymmetricKeyType === keyType && verify.verify(key, signature)
  } catch {
    return false
  }
}

function parseOld(bytes: Buffer): CrxPackage {
  const keyEnd = 16 + bytes.readUInt32LE(8)
  const signatureEnd = keyEnd + bytes.readUInt32LE(12)
  if (signatureEnd > bytes.length) throw new Error('Truncated CRX file')
  const publicKey = bytes.subarray(16, keyEnd)
  const zip = bytes.subarray(signatureEnd)
  const proof: Proof = { publicKey, signature: bytes.subarray(keyEnd, signatureEnd), keyType: 'rsa' }
  if (!isSigned(proof, 'sha1', zip)) throw new Error(NOT_SIGNED)
  return { version: 2, id: idFromKey(publicKey), publicKey, zip }
}

function proofsIn(header: Field[]): Proof[] {
  return header.flatMap(([number, value]) => {
    const keyType = PROOF_FIELDS.get(number)
    if (!keyType || !Buffer.isBuffer(value)) return []
    const fields = readFields(value)
    const publicKey = bytesIn(fields, 1)
    return publicKey ? [{ publicKey, signature: bytesIn(fields, 2) ?? Buffer.alloc(0), keyType }] : []
  })
}

/** The store signs its packages as well, so there can be proofs by other keys than the publisher's. */
function parseNew(bytes: Buffer): CrxPackage {
  const headerEnd = 12 + bytes.readUInt32LE(8)
  if (headerEnd > bytes.length) throw new Error('Truncated CRX file')
  const header = readFields(bytes.subarray(12, headerEnd))
  const zip = bytes.subarray(headerEnd)
  const signedData = bytesIn(header, SIGNED_DATA_FIELD)
  if (!signedData) throw new Error('CRX3 has no signed header data')
  const declared = bytesIn(readFields(signedData), 1)
  if (declared?.length !== 16) throw new Error('CRX3 has no id')

  const id = idFromHash(declared)
  const proofs = proofsIn(header).filter(({ publicKey }) => idFromKey(publicKey) === id)
  if (proofs.length === 0) throw new Error('CRX3 key does not match its id')
  const length = Buffer.alloc(4)
  length.writeUInt32LE(signedData.length)
  const message = [Buffer.from(SIGNED_PREFIX), length, signedData, zip]
  const proof = proofs.find(each => isSigned(each, 'sha256', ...message))
  if (!proof) throw new Error(NOT_SIGNED)
  return { version: 3, id, publicKey: proof.publicKey, zip }
}

/** Fails for a package that its publisher has not signed as it is. */
export function parseCrx(bytes: Buffer): CrxPackage {
  if (bytes.length < 16 || bytes.toString('latin1', 0, 4) !== MAGIC) throw new Error('Not a CRX file')
  const version = bytes.readUInt32LE(4)
  if (version === 2) return parseOld(bytes)
  if (version === 3) return parseNew(bytes)
  throw new Error(`Unsupported CRX version ${version}`)
}
