import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'
import { swallow } from '../../platform/debug.ts'
import { userDataPath } from '../util/program.ts'
import { secrets } from '../util/secrets.ts'

/** A file of the profile that holds nothing but an encrypted API key, and exists only while one is saved. */
function keyFile(name: string) {
  const path = () => join(userDataPath, name)
  return {
    /** Nothing also for a file that can't be decrypted, such as one from another computer. */
    read: (): Promise<string | undefined> => readFile(path(), 'utf8').then(secrets().decrypt).catch(swallow),

    /** An empty key deletes the file. */
    async save(key: string): Promise<void> {
      if (!key) return rm(path(), { force: true })
      const encrypted = await secrets()
        .encrypt(key)
        .catch(cause => {
          throw new Error('Secure storage is not available on this system', { cause })
        })
      await writeFileAtomic(path(), encrypted, { mode: 0o600 })
    },
  }
}

export const claudeKey = keyFile('agentKey')
export const otherKey = keyFile('agentKeyOther')
