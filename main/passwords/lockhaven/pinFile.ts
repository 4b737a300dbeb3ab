import { readFile, rm } from 'node:fs/promises'
import writeFileAtomic from 'write-file-atomic'
import { isRecord } from '../../../messages/define.ts'
import { swallow } from '../../../platform/debug.ts'
import type { Secrets } from '../../../platform/services/secrets.ts'
import { oneAtATime } from '../../util/overlap.ts'
import { parseSecretJson } from '../secretJson.ts'

/** What a PIN reopens. It is encrypted twice: for the PIN, and as a whole with the system's key. */
export interface PinLock {
  /** `wrapped` is the session key, sealed under the key that PIN and salt give. */
  pin: { salt: string; wrapped: string }
  /** A copy of the vault, sealed under the session key. */
  locked: string
  /** Wrong PINs in a row. */
  fails: number
}

export interface PinFile {
  /** Nothing when there is none, or it can't be read. */
  read(): Promise<PinLock | undefined>
  /** Without a lock the file is deleted. Writes happen in the order of the calls. */
  write(lock: PinLock | undefined): Promise<void>
}

export function openPinFile(file: string, secrets: Secrets): PinFile {
  const inLine = oneAtATime()
  return {
    async read() {
      const stored = await readFile(file, 'utf8').then(secrets.decrypt).then(parseSecretJson).catch(swallow)
      if (!isRecord(stored) || stored.v !== 1 || !stored.pin || !stored.locked) return undefined
      const { pin, locked, fails = 0 } = stored as unknown as PinLock
      return { pin, locked, fails }
    },

    write: lock =>
      inLine(async () => {
        if (!lock) return rm(file, { force: true })
        await writeFileAtomic(file, await secrets.encrypt(JSON.stringify({ v: 1, ...lock })), { mode: 0o600 })
      }),
  }
}
