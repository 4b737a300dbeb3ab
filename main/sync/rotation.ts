import { randomBytes } from 'node:crypto'
import { COLLECTIONS } from '../../messages/sync.ts'
import type { PushedRecord, SyncClient } from './client.ts'
import type { OldRows, SyncContext } from './context.ts'
import { SyncError } from './errors.ts'
import { eachInSlices } from './slices.ts'

/** Deletes what an earlier sync key has left on the server. What fails is left for the next time. */
export async function removeOldRows({ files, client }: SyncContext): Promise<void> {
  const rows = await files.loadOldRows()
  if (!rows || client.keyGen < rows.keyGen) return
  for (const collection of COLLECTIONS) {
    const ids = rows.ids[collection]
    if (!ids) continue
    await client.removeRows(collection, ids)
    delete rows.ids[collection]
    await files.saveOldRows(rows)
  }
  await files.removeOldRows()
}

/**
 * Gives the account a new sync key, wrapped with the passphrase, and a copy of all its data under that key. Gives the
 * client that has the new key. The rows of the old one are left to `removeOldRows`.
 */
export async function rotateSyncKey(sync: SyncContext, passphrase: string): Promise<SyncClient> {
  const { client, files } = sync
  await removeOldRows(sync)
  const next = sync.createClient({ token: client.token, email: client.email })
  next.useStoredKey(randomBytes(32), client.keyVersion, client.keyGen + 1)
  const before: OldRows = { keyGen: next.keyGen, ids: {} }
  const after: OldRows = { keyGen: client.keyGen, ids: {} }
  let isAsked = false
  try {
    for (const collection of COLLECTIONS) {
      const { records, skippedIds } = await client.pull(collection)
      // Deletions go along: a computer that has not heard of one would bring the item back.
      const kept = records.filter(
        (record): record is typeof record & PushedRecord => typeof record.key === 'string',
      )
      before.ids[collection] = [...records.map(({ id }) => id), ...skippedIds]
      const ids: string[] = []
      after.ids[collection] = ids
      await eachInSlices(kept, ({ key }) => ids.push(next.itemId(collection, key)))
      await next.push(collection, kept, { sendKeyGen: false })
    }
    await files.saveOldRows(before)
    isAsked = true
    await next.changePassphrase(passphrase)
    return next
  } catch (error) {
    // The copy is of no use, unless the server has taken the new key and only its answer was lost.
    const isRefused = error instanceof SyncError && error.status >= 400 && error.status < 500
    if (!isAsked || isRefused) await files.saveOldRows(after)
    throw error
  }
}
