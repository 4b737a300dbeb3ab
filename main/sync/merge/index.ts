import { setImmediate as nextTurn } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Collection } from '../../../messages/sync.ts'
import type { SyncContext } from '../context.ts'
import { isAbort } from '../errors.ts'
import { pagebotSummary } from '../pagebotSetup.ts'
import type { Adapter, LocalSnapshot, RunContext, Shadow } from '../records.ts'
import { loadShadow, orderJoin } from '../state.ts'
import { takeFullSet } from './fullSet.ts'
import {
  confirmMassDelete,
  forgottenTooEarly,
  pruneTombstones,
  stageDeletions,
  stageEdits,
} from './localChanges.ts'
import { applyChanges, confirm, type Pulled, reassertUnreadable, takeRecords } from './pulled.ts'
import { push } from './push.ts'
import { forgottenSince, hasKept, putBack, type Turn } from './turn.ts'

async function takeSnapshot(
  adapter: Adapter,
  collection: Collection,
  run: RunContext,
): Promise<LocalSnapshot | undefined> {
  try {
    return await adapter.snapshot(run)
  } catch (error) {
    if (isAbort(error)) throw error
    console.warn(`sync: skipped ${collection} this time (${(error as Error).message})`)
    return undefined
  }
}

/** Entries are replaced, never changed. */
const isSame = (one: Shadow, other: Shadow): boolean =>
  one.size === other.size && [...one].every(([key, entry]) => other.get(key) === entry)

/** Gives nothing when the collection sits this run out. */
async function beginTurn(sync: SyncContext, collection: Collection): Promise<Turn | undefined> {
  const adapter = sync.adapters[collection]
  const run: RunContext = { sync, signal: sync.runtime.abort!.signal }
  const local = await takeSnapshot(adapter, collection, run)
  if (!local) return undefined

  let stored = await loadShadow(sync, collection)
  if (!hasKept(stored.store, local)) {
    console.warn(`sync: this computer has lost its ${collection} or got an old copy back, and joins again`)
    await orderJoin(sync, [collection])
    stored = await loadShadow(sync, collection)
  }
  const isJoin = !sync.state.joined[collection]
  let saved = isJoin ? undefined : { ...stored, items: new Map(stored.items) }
  const turn: Turn = {
    sync,
    collection,
    adapter,
    run,
    local,
    isJoin,
    shadow: stored.items,
    staged: new Map(),
    unanswered: stored.unanswered,
    forgotUntil: forgottenSince(stored.store, local),
    store: local.store?.at(-1) ?? null,
    hasNewSetup: false,
    async save(items = turn.shadow) {
      // First what the user is to be asked or shown: with the shadow written, it would not come again.
      if (sync.remoteDirty) await sync.files.saveRemote(sync.remote)
      sync.remoteDirty = false
      const { unanswered, store } = turn
      // A long shadow is copied before this, and compared and copied after it.
      await nextTurn()
      const isSaved =
        saved &&
        isSame(saved.items, items) &&
        isDeepStrictEqual([saved.unanswered, saved.store], [unanswered, store])
      if (isSaved) return
      await sync.files.saveShadow(collection, { items, unanswered, store })
      saved = { items: new Map(items), unanswered, store }
    },
    async joinAgain() {
      await orderJoin(sync, [collection])
      saved = undefined
      turn.isJoin = true
      turn.staged.clear()
      turn.unanswered = new Map()
      turn.shadow.clear()
    },
  }
  return turn
}

const stagedEntries = ({ staged, shadow }: Turn) =>
  [...staged.keys()].flatMap(key => {
    const entry = shadow.get(key)
    return entry ? [[key, { m: entry.m, hash: entry.hash }] as const] : []
  })

/** Sends what is staged, and what the server has an older version of. */
async function send(turn: Turn, pulled: Pulled): Promise<void> {
  // If the sending fails, what was applied must not look like edits of this computer, and what was not sent must.
  const agreed = new Map(turn.shadow)
  for (const [key, { prev }] of turn.staged) putBack(agreed, key, prev)
  // They may arrive all the same, and be changed elsewhere before the next run. One that joins need not know.
  turn.unanswered = new Map(turn.isJoin ? [] : stagedEntries(turn))
  await turn.save(agreed)
  await confirm(turn, pulled)
  await push(turn, pulled.reassert)
  turn.unanswered = new Map()
  pruneTombstones(turn)
}

async function announceSetup({ sync, hasNewSetup }: Turn): Promise<void> {
  const { pagebotPending } = sync.remote
  if (!hasNewSetup || !pagebotPending) return
  const summary = await pagebotSummary(sync, pagebotPending.value)
  sync.tell('sync:pagebotPending', { m: pagebotPending.m, summary })
}

/**
 * Brings one collection together with the server: compares what is here with the shadow, which is what both last agreed
 * on, takes what others have changed since, and sends the rest. The newer change of an item wins.
 *
 * A turn that joins deletes nothing, and the server's version wins. One that takes the full set also finds out what the
 * server no longer has.
 */
export async function syncCollection(sync: SyncContext, collection: Collection): Promise<void> {
  const turn = await beginTurn(sync, collection)
  if (!turn) return
  const { state } = sync
  if (!turn.isJoin) {
    await stageEdits(turn)
    await stageDeletions(turn)
    if (collection === 'bookmarks' || collection === 'history') await confirmMassDelete(turn)
  }
  const forgotten = forgottenTooEarly(turn)
  for (const key of forgotten) turn.shadow.delete(key)
  const since = forgotten.length > 0 ? 0 : (state.cursors[collection] ?? 0)
  const { records, cursor, resetReason, skippedIds } = await sync.client.pull(collection, since)
  if (resetReason === 'ahead') await turn.joinAgain()

  const isKeyChange = state.forceFull[collection] === true
  const isFullSet = !turn.isJoin && (isKeyChange || resetReason === 'purged')
  const pulled = await takeRecords(turn, records)
  const isAllRead = await reassertUnreadable(turn, skippedIds, pulled)
  await applyChanges(turn, pulled.changes, pulled.previous)
  const isComplete = !isFullSet || (await takeFullSet(turn, pulled, isKeyChange))
  if (turn.isJoin || isFullSet) await stageEdits(turn, pulled.settled)
  await send(turn, pulled)

  const again = resetReason || !isComplete ? 0 : since
  const next = isComplete && isAllRead ? cursor : again
  if (state.cursors[collection] !== next || turn.isJoin || isFullSet) {
    state.cursors[collection] = next
    state.joined[collection] = true
    delete state.forceFull[collection]
    await sync.files.saveState(state)
  }
  // Last: what counts as confirmed must lie before the cursor, also when the program ends in between.
  await turn.save()
  await announceSetup(turn)
}
