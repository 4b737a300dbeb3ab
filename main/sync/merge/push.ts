import type { PushedRecord } from '../client.ts'
import { LARGEST_PADDED } from '../crypto.ts'
import { eachInSlices } from '../slices.ts'
import { plaintextBytes } from '../values.ts'
import { restoreStaged, type Turn } from './turn.ts'

/** Of one item, before it is sealed. */
const MAX_PLAINTEXT = LARGEST_PADDED - 64

/** Collects what the server is to get, always with the shadow's times. */
async function toPush(turn: Turn, reassert: ReadonlySet<string>): Promise<Map<string, PushedRecord>> {
  const { sync, collection, adapter, local, shadow, staged } = turn
  const records = new Map<string, PushedRecord>()
  await eachInSlices([...staged], ([key, { kind }]) => {
    const entry = shadow.get(key)
    if (!entry) return
    const { m, deleted } = entry
    if (kind === 'del' || deleted) {
      records.set(key, { key, deleted: true, modified: m })
    } else if (local.L.has(key)) {
      const value = local.L.get(key)
      if (plaintextBytes(key, value, m) <= MAX_PLAINTEXT) {
        records.set(key, { key, value, modified: m })
      } else {
        sync.runtime.counts.tooLarge++
        restoreStaged(turn, key)
      }
    }
  })
  if (collection === 'pagebot' && sync.remote.pagebotPending) return records

  await eachInSlices(reassert, key => {
    const entry = shadow.get(key)
    if (!entry || records.has(key)) return
    const { m, hash, deleted } = entry
    const value = local.L.get(key)
    if (deleted) records.set(key, { key, deleted, modified: m })
    else if (
      local.L.has(key) &&
      adapter.hashOf(value) === hash &&
      plaintextBytes(key, value, m) <= MAX_PLAINTEXT
    ) {
      records.set(key, { key, value, modified: m })
    }
  })
  return records
}

/** The user has changed the bot's setup after another one came: that one must no longer be offered. */
function replacePendingSetup(turn: Turn, pushed: PushedRecord | undefined): void {
  const { sync, adapter } = turn
  const { pagebotPending } = sync.remote
  if (!pagebotPending || !pushed || pushed.deleted || pushed.modified <= pagebotPending.m) return
  sync.pagebotClearedByPush = { m: pagebotPending.m, hash: adapter.hashOf(pushed.value) }
  sync.remote.pagebotPending = null
  sync.remoteDirty = true
  turn.hasNewSetup = false
}

export async function push(turn: Turn, reassert: ReadonlySet<string>): Promise<void> {
  const { sync, collection, shadow } = turn
  const records = await toPush(turn, reassert)
  if (records.size === 0) return
  await sync.client.push(collection, [...records.values()])
  await eachInSlices(records.keys(), key => shadow.set(key, { ...shadow.get(key)!, isUnconfirmed: true }))
  sync.runtime.counts.pushed += records.size
  if (collection === 'pagebot') replacePendingSetup(turn, records.get('setup'))
}
