import { randomBytes } from 'node:crypto'
import { COLLECTIONS } from '../../messages/sync.ts'
import type { PulledRecord, PushedRecord, SyncClient } from './client.ts'
import type { OldRows, SyncContext } from './context.ts'
import { eachInSlices } from './slices.ts'

/** Deletes what a change of the sync key has left on the server. What fails is left for the next time. */
export async function removeOldRows({ files, client }: SyncContext): Promise<void> {
  const rows = await files.loadOldRows()
  if (!rows) return
  // The server refuses the deletions of whoever does not have its key.
  const ids = client.keyCheck === rows.keyCheck ? rows.ofOldKey : rows.ofNewKey
  for (const collection of COLLECTIONS) {
    if (!ids[collection]) continue
    await client.removeRows(collection, ids[collection])
    delete ids[collection]
    await files.saveOldRows(rows)
  }
  await files.removeOldRows()
}

const hasKey = (record: PulledRecord): record is PulledRecord & PushedRecord => typeof record.key === 'string'

/**
 * Gives the account a new sync key, wrapped with the passphrase, and a copy of all its data under that key. Gives the
 * client that has the new key. The copy that is of no use afterwards is left to `removeOldRows`.
 */
export async function rotateSyncKey(sync: SyncContext, passphrase: string): Promise<SyncClient> {
  const { client, files } = sync
  await removeOldRows(sync)
  const next = sync.createClient({ token: client.token, email: client.email })
  next.useStoredKey(randomBytes(32), client.keyVersion, client.keyGen + 1)
  const rows: OldRows = { keyCheck: next.keyCheck, ofOldKey: {}, ofNewKey: {} }
  for (const collection of COLLECTIONS) {
    const { records, skippedIds } = await client.pull(collection)
    // Deletions go along: a computer that has not heard of one would bring the item back.
    const kept = records.filter(hasKey)
    const ids: string[] = []
    await eachInSlices(kept, ({ key }) => ids.push(next.itemId(collection, key)))
    rows.ofOldKey[collection] = [...records.map(({ id }) => id), ...skippedIds]
    rows.ofNewKey[collection] = ids
    await files.saveOldRows(rows)
    await next.push(collection, kept, { sendKeyGen: false })
  }
  await next.changePassphrase(passphrase).finally(() => {
    client.unconfirmedKey = next.unconfirmedKey
  })
  return next
}
