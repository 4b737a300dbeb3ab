import { randomBytes } from 'node:crypto'
import type { KeyRecord } from './answers.ts'
import {
  DEFAULT_SCRYPT,
  deriveWrapKey,
  isKeyCheck,
  keyCheck,
  open,
  seal,
  subKeys,
  wrapAad,
} from './crypto.ts'
import { KeyCheckError, WrongPassphraseError } from './errors.ts'

const fromBase64 = (text: string) => Buffer.from(text, 'base64')

/** Wraps the sync key with the passphrase, for the account with this address. */
export async function makeKeyRecord(
  passphrase: string,
  { syncKey, email, version, keyGen }: { syncKey: Buffer; email: string; version: number; keyGen: number },
): Promise<KeyRecord> {
  const salt = randomBytes(16)
  const wrapKey = await deriveWrapKey(passphrase, salt, 'scrypt', DEFAULT_SCRYPT)
  return {
    kdf: 'scrypt',
    kdf_params: DEFAULT_SCRYPT,
    salt: salt.toString('base64'),
    wrapped_key: seal(wrapKey, syncKey, wrapAad(email)).toString('base64'),
    key_check: keyCheck(subKeys(syncKey)).toString('base64'),
    version,
    key_gen: keyGen,
  }
}

/** Gives the sync key. */
export async function openKeyRecord(passphrase: string, record: KeyRecord, email: string): Promise<Buffer> {
  const wrapKey = await deriveWrapKey(passphrase, fromBase64(record.salt), record.kdf, record.kdf_params)
  let syncKey: Buffer
  try {
    syncKey = open(wrapKey, fromBase64(record.wrapped_key), wrapAad(email))
  } catch {
    throw new WrongPassphraseError()
  }
  if (!isKeyCheck(subKeys(syncKey), fromBase64(record.key_check))) throw new KeyCheckError()
  return syncKey
}
