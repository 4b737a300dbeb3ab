import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'

/** Texts that lie on the disk encrypted. Both calls can wait for the user, who may have to unlock the keyring. */
export interface Secrets {
  /** "basic_text": no keyring runs, and the key lies in a file that other programs of the user can read. */
  backend(): Promise<'keyring' | 'basic_text'>
  encrypt(text: string): Promise<string>
  /** Fails for a text that is damaged, or was encrypted for another user or computer. */
  decrypt(encrypted: string): Promise<string>
}

/** Where the system keeps one text for this program. It fails where there is no keyring. */
export interface Keyring {
  getPassword(): Promise<string | null | undefined>
  setPassword(password: string): Promise<void>
}

const ALGORITHM = 'aes-256-gcm'
const KEY_SIZE = 32
const NONCE_SIZE = 12
const TAG_SIZE = 16

async function openSystemKeyring(): Promise<Keyring> {
  const { AsyncEntry } = await import('@napi-rs/keyring')
  // Without this choice it falls back to a keyring of the kernel, which forgets everything at shutdown.
  return new AsyncEntry('Corvella', 'secrets key', { linux: { store: 'secret-service' } })
}

const decodeKey = (text: string | null | undefined): Buffer | undefined => {
  const key = Buffer.from(text ?? '', 'base64')
  return key.length === KEY_SIZE ? key : undefined
}

/** The profile's key file is made only where there is no keyring, and stays: texts of that time need it. */
export function openSecrets(userDataPath: string, openKeyring = openSystemKeyring): Secrets {
  const file = join(userDataPath, 'secrets.key')

  async function keyringKey(): Promise<Buffer | undefined> {
    try {
      const keyring = await openKeyring()
      if (!decodeKey(await keyring.getPassword())) {
        await keyring.setPassword(randomBytes(KEY_SIZE).toString('base64'))
      }
      // Another profile may have written its own at the same moment: what is there now is everybody's.
      return decodeKey(await keyring.getPassword())
    } catch {
      return undefined
    }
  }

  async function fileKey(): Promise<Buffer | undefined> {
    try {
      const key = decodeKey(await readFile(file, 'utf8'))
      if (!key) await rename(file, `${file}-damaged-${Date.now()}`)
      return key
    } catch (error) {
      // A key that only can't be read now must not be replaced.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return undefined
    }
  }

  async function makeFileKey(): Promise<Buffer> {
    const key = randomBytes(KEY_SIZE)
    await writeFileAtomic(file, key.toString('base64'), { mode: 0o600 })
    return key
  }

  async function findKeys(): Promise<{ backend: 'keyring' | 'basic_text'; keys: Buffer[] }> {
    const [fromKeyring, fromFile] = await Promise.all([keyringKey(), fileKey()])
    if (!fromKeyring) return { backend: 'basic_text', keys: [fromFile ?? (await makeFileKey())] }
    return { backend: 'keyring', keys: fromFile ? [fromKeyring, fromFile] : [fromKeyring] }
  }

  let found: ReturnType<typeof findKeys> | undefined
  const known = () => {
    found ??= findKeys().catch(error => {
      found = undefined
      throw error
    })
    return found
  }

  return {
    backend: async () => (await known()).backend,

    async encrypt(text) {
      const [key] = (await known()).keys
      const nonce = randomBytes(NONCE_SIZE)
      const cipher = createCipheriv(ALGORITHM, key!, nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64')
    },

    async decrypt(encrypted) {
      const bytes = Buffer.from(encrypted, 'base64')
      for (const key of (await known()).keys) {
        try {
          const decipher = createDecipheriv(ALGORITHM, key, bytes.subarray(0, NONCE_SIZE), {
            authTagLength: TAG_SIZE,
          })
          decipher.setAuthTag(bytes.subarray(NONCE_SIZE, NONCE_SIZE + TAG_SIZE))
          const body = bytes.subarray(NONCE_SIZE + TAG_SIZE)
          return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8')
        } catch {
          // Not this key's text.
        }
      }
      throw new Error('The stored secret cannot be read: it is damaged, or its key is gone')
    },
  }
}
