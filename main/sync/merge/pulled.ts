import type { PagebotSetup } from '../../../messages/sync.ts'
import { swallow } from '../../../platform/debug.ts'
import type { HistoryValue } from '../../places/syncedValues.ts'
import type { PulledRecord } from '../client.ts'
import type { SyncContext } from '../context.ts'
import { ApplyError, type ApplyResult, HISTORY_AGE, type PulledChange, type ShadowEntry } from '../records.ts'
import { eachInSlices } from '../slices.ts'
import { deletion, putBack, restoreStaged, surelyPast, type Turn } from './turn.ts'

/** What the server's rows have led to. */
export interface Pulled {
  /** The server's word on these stands, or this computer has a newer one. */
  settled: Set<string>
  onServer: Set<string>
  /** The server has an older version than this computer, or one that nobody can read. */
  reassert: Set<string>
  changes: Map<string, PulledChange>
  /** The entries of the changed keys as they were before the turn. */
  previous: Map<string, ShadowEntry | undefined>
}

/** A setup is never taken over without the user, so it waits. The local one then keeps its hash in the shadow. */
function takeSetup(turn: Turn, key: string, m: number, value: unknown): void {
  const { sync, adapter, local, shadow } = turn
  const entry = shadow.get(key)
  const localHash = local.L.has(key) ? adapter.hashOf(local.L.get(key)) : undefined
  const agreed = (hash: string) => ({ m, hash, deleted: false, seen: true, extra: 0 })
  const { pagebotPending } = sync.remote
  if (value !== undefined && adapter.hashOf(value) === localHash) {
    shadow.set(key, agreed(localHash))
    if (!pagebotPending || pagebotPending.m > m) return
    sync.remote.pagebotPending = null
    sync.remoteDirty = true
    return
  }
  if (entry) shadow.set(key, { ...entry, m: Math.max(entry.m, m), extra: 0 })
  else shadow.set(key, value !== undefined && localHash !== undefined ? agreed(localHash) : deletion(m))
  if (value === undefined) return
  sync.remote.pagebotPending = { m, value: value as PagebotSetup }
  sync.remoteDirty = true
  turn.hasNewSetup = true
}

/** Some changes of this computer give way to a record whatever their times are. */
function withdrawWeak(turn: Turn, key: string, value: unknown, m: number): void {
  const { sync, adapter, shadow, staged } = turn
  const change = staged.get(key)
  if (!change) return
  const { kind, aged, isSideEffect, prev } = change
  // Somebody has visited the page since, so it is not too old.
  const isVisited = () =>
    value !== undefined && (value as HistoryValue).lastVisit > surelyPast(sync) - HISTORY_AGE
  // The later visit stands, also over one that is sent only now.
  const isOutdated = kind === 'up' && (adapter.extraOf?.(value) ?? 0) > shadow.get(key)!.extra
  // What a user has done elsewhere goes before a side effect. The next run finds what is left of it.
  const agreed = prev?.m ?? 0
  const isNews = m > agreed || (m === agreed && value === undefined)
  if ((aged && isVisited()) || ((isSideEffect || isOutdated) && isNews)) restoreStaged(turn, key)
}

/** Takes the server's version of an item, which is the newer one. */
function accept(turn: Turn, pulled: Pulled, change: PulledChange): void {
  const { sync, collection, adapter, local, shadow, staged } = turn
  const { k: key, v: value, m, deleted } = change
  const known = staged.get(key)
  if (!pulled.previous.has(key)) pulled.previous.set(key, known ? known.prev : shadow.get(key))
  pulled.settled.add(key)
  pulled.reassert.delete(key)
  staged.delete(key)
  sync.runtime.counts.pulled++
  if (collection === 'pagebot') {
    takeSetup(turn, key, m, value)
    return
  }
  // A join keeps what is here, and sends it again.
  if (deleted && turn.isJoin && local.L.has(key)) pulled.settled.delete(key)
  else pulled.changes.set(key, change)
  // The store keeps the later visit.
  const extraOf = (each: unknown) => adapter.extraOf?.(each) ?? 0
  const extra = Math.max(extraOf(value), extraOf(change.local))
  const entry = deleted ? deletion(m) : { m, hash: adapter.hashOf(value), deleted, seen: false, extra }
  shadow.set(key, { ...entry, isUnconfirmed: true })
}

function takeRecord(turn: Turn, pulled: Pulled, record: PulledRecord): void {
  const { sync, collection, adapter, local, shadow, staged } = turn
  const { key, deleted, modified: m } = record
  // Left by a change of the sync key.
  if (key === null) return
  if (typeof key !== 'string' || !adapter.validKey(key)) {
    sync.runtime.counts.skipped++
    return
  }
  pulled.onServer.add(key)
  const value = deleted ? undefined : adapter.norm(record.value, key)
  withdrawWeak(turn, key, value, m)
  const entry = shadow.get(key)
  if (entry && m < entry.m) {
    pulled.settled.add(key)
    pulled.reassert.add(key)
    return
  }
  const isValid = deleted || value !== undefined
  const isSame = () => entry?.hash === (deleted ? '' : adapter.hashOf(value))
  // Two computers can give their versions the same time. All take the server's then, but for one that is about to
  // replace it.
  if (m === entry?.m && (!isValid || staged.has(key) || collection === 'pagebot' || isSame())) {
    pulled.settled.add(key)
  } else if (isValid) {
    accept(turn, pulled, { k: key, v: value, deleted, m, local: local.L.get(key) })
  } else {
    sync.runtime.counts.skipped++
  }
}

/** Keeps what a join would take from the local version without the user's knowing, and has it sent. */
function keepOwnPart({ adapter, local }: Turn, { changes, settled }: Pulled, change: PulledChange): void {
  const { k: key, v: theirs, deleted, local: ours } = change
  if (!adapter.joined || deleted || ours === undefined) return
  const v = adapter.joined(theirs, ours)
  if (adapter.hashOf(v) === adapter.hashOf(theirs)) return
  changes.set(key, { ...change, v })
  local.L.set(key, v)
  settled.delete(key)
}

export async function takeRecords(turn: Turn, records: readonly PulledRecord[]): Promise<Pulled> {
  const pulled: Pulled = {
    settled: new Set(),
    onServer: new Set(),
    reassert: new Set(),
    changes: new Map(),
    previous: new Map(),
  }
  await eachInSlices(records, record => takeRecord(turn, pulled, record))
  if (turn.isJoin) await eachInSlices(pulled.changes.values(), change => keepOwnPart(turn, pulled, change))
  // A shadow that a join finds is of an earlier one that broke off, and the server may have forgotten items since.
  await eachInSlices(turn.shadow, ([key, { isUnconfirmed, deleted }]) => {
    const isDue = isUnconfirmed || (turn.isJoin && !deleted)
    if (isDue && !pulled.onServer.has(key)) pulled.reassert.add(key)
  })
  return pulled
}

/** From the next cursor on, the server does not show these again. */
export const confirm = ({ shadow }: Turn, { onServer }: Pulled): Promise<void> =>
  eachInSlices(onServer, key => {
    const entry = shadow.get(key)
    if (!entry?.isUnconfirmed) return
    const { isUnconfirmed: _, ...confirmed } = entry
    shadow.set(key, confirmed)
  })

/** How often rows could not be read. The next runs try them again, in case they were only spoilt on the way. */
const attempts = new WeakMap<SyncContext, Map<string, number>>()
const MAX_ATTEMPTS = 6

/**
 * Rows that nobody can read are written over by this computer's own version. False when there are some of which it has
 * none, and which are worth another try.
 */
export async function reassertUnreadable(
  turn: Turn,
  ids: readonly string[],
  pulled: Pulled,
): Promise<boolean> {
  if (ids.length === 0) return true
  const { sync, collection, local, shadow } = turn
  const unread = new Set(ids)
  await eachInSlices([...shadow], ([key, { deleted }]) => {
    const id = sync.client.itemId(collection, key)
    if (!unread.has(id)) return
    pulled.reassert.add(key)
    if (deleted || local.L.has(key)) unread.delete(id)
  })
  const counts = attempts.get(sync) ?? new Map<string, number>()
  attempts.set(sync, counts)
  for (const id of unread) counts.set(id, (counts.get(id) ?? 0) + 1)
  return [...unread].every(id => counts.get(id)! >= MAX_ATTEMPTS)
}

/** Writes down what became of changes. */
function settle(
  { adapter, shadow }: Turn,
  changes: readonly PulledChange[],
  { written }: ApplyResult,
): Promise<void> {
  return eachInSlices(changes, ({ k: key }) => {
    const entry = shadow.get(key)
    if (!entry) return
    const result = written.get(key)
    // One that was not written met a newer edit of the user, which the next run finds: a missing item is a deletion.
    const seen = result ? result.seen : !entry.deleted
    const hasReadback = result?.readback !== undefined && !entry.deleted
    shadow.set(key, { ...entry, seen, ...(hasReadback && { hash: adapter.hashOf(result.readback) }) })
  })
}

/**
 * Hands the changes to the local data. When that fails, the shadow goes on without those that were not written and
 * without what was to be sent, and the turn ends.
 */
export async function applyChanges(
  turn: Turn,
  changes: ReadonlyMap<string, PulledChange>,
  previous: ReadonlyMap<string, ShadowEntry | undefined>,
): Promise<ApplyResult> {
  if (changes.size === 0) return { written: new Map() }
  const all = [...changes.values()]
  try {
    const result = await turn.adapter.apply(all, turn.run)
    await settle(turn, all, result)
    turn.store = result.store ?? turn.store
    return result
  } catch (error) {
    const result: ApplyResult = error instanceof ApplyError ? error.result : { written: new Map() }
    turn.store = result.store ?? turn.store
    const done = all.filter(({ k }) => result.written.has(k))
    await settle(turn, done, result)
    for (const { k } of all) if (!result.written.has(k)) putBack(turn.shadow, k, previous.get(k))
    for (const key of turn.staged.keys()) restoreStaged(turn, key)
    await turn.save().catch(swallow)
    throw error
  }
}
