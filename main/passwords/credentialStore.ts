import { readFile } from 'node:fs/promises'
import writeFileAtomic from 'write-file-atomic'
import { isRecord } from '../../messages/define.ts'
import type { Credential } from '../../messages/passwords.ts'
import type { Secrets } from '../../platform/services/secrets.ts'
import { oneAtATime } from '../util/overlap.ts'
import { parseSecretJson } from './secretJson.ts'

/** Whether the file is damaged or its key is away for now, only the user can find out. */
const cannotOpen = (file: string) =>
  'The saved passwords cannot be opened. Nothing was changed. If your keyring is locked, unlock it and restart ' +
  `Corvella. If not, they are damaged: to begin a new list, move this file away: ${file}`

interface SavedPasswords {
  version: unknown
  credentials: Credential[]
}

/** The logins in one encrypted file, in the order in which they were saved. Nothing of it stays in memory. */
export interface CredentialStore {
  list(): Promise<Credential[]>
  /** Each takes the place of the saved ones with its domain and username. */
  add(credentials: readonly Credential[]): Promise<void>
  /** Imports may bring several for one domain and username, which differ only in the password. */
  remove(credential: Credential): Promise<void>
}

const nothingSaved = (): SavedPasswords => ({ version: 1, credentials: [] })

const accountOf = ({ domain, username }: Credential) => `${domain} ${username}`

/** A file that can't be read is never written over: its key may be back at the next start. */
export function openCredentialStore(file: string, secrets: Secrets): CredentialStore {
  const inLine = oneAtATime()

  async function readSavedPasswordFile(): Promise<SavedPasswords> {
    try {
      const encrypted = await readFile(file, 'utf8')
      // A full disk leaves an empty file, which no key could open.
      if (encrypted === '') return nothingSaved()
      const stored = parseSecretJson(await secrets.decrypt(encrypted))
      if (!isRecord(stored) || !Array.isArray(stored.credentials))
        throw new Error('It holds no list of logins.')
      return stored as unknown as SavedPasswords
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return nothingSaved()
      console.warn('The saved passwords could not be read:', (error as Error).message)
      throw new Error(cannotOpen(file))
    }
  }

  async function writeSavedPasswordFile(saved: SavedPasswords): Promise<void> {
    try {
      await writeFileAtomic(file, await secrets.encrypt(JSON.stringify(saved)), { mode: 0o600 })
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      throw new Error(`The saved passwords could not be written (${code ?? message}).`)
    }
  }

  const change = (changed: (credentials: Credential[]) => Credential[]) =>
    inLine(async () => {
      const saved = await readSavedPasswordFile()
      await writeSavedPasswordFile({ ...saved, credentials: changed(saved.credentials) })
    })

  return {
    list: () => inLine(async () => (await readSavedPasswordFile()).credentials),
    add(added) {
      const replaced = new Set(added.map(accountOf))
      return change(saved => [...saved.filter(each => !replaced.has(accountOf(each))), ...added])
    },
    remove(credential) {
      const isMeant = (each: Credential) =>
        accountOf(each) === accountOf(credential) && each.password === credential.password
      return change(saved => {
        const place = saved.findIndex(isMeant)
        return saved.filter((_, index) => index !== place)
      })
    },
  }
}
