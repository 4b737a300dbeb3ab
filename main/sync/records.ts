import type { Collection, PagebotSetup, TabsSnapshot } from '../../messages/sync.ts'
import type { PhoneLink } from '../bridge/phone/link.ts'
import type { SyncContext } from './context.ts'

/** The order in which a run takes the collections. */
export const ORDER: readonly Collection[] = [
  'settings',
  'profile',
  'shortcuts',
  'extensions',
  'pagebot',
  'bookmarks',
  'history',
  'tabs',
]

export const HOUR = 3_600_000
export const DAY = 24 * HOUR
/** Older history is neither sent nor taken. */
export const HISTORY_AGE = 42 * DAY

/** What this computer and the server last agreed on for one key. */
export interface ShadowEntry {
  /** When that version was made, in ms. */
  m: number
  /** Of its value; empty for a deletion. */
  hash: string
  deleted: boolean
  /** The item is in the local data, so that its absence is a deletion. */
  seen: boolean
  /** Of history: the last visit. */
  extra: number
  /** The next answer must hold the item again. If it does not, a backup was put in the server's place. */
  isUnconfirmed?: boolean
}

/** For a change that has to win over one of that time. Nobody takes a later time than the last one. */
export const timeAfter = (m: number): number => Math.min(m + 1, Number.MAX_SAFE_INTEGER)

/** Changes that were sent without a word of their arrival, by natural key: their times, and hashes as in the shadow. */
export type Unanswered = Map<string, Pick<ShadowEntry, 'm' | 'hash'>>

/** By natural key, in the order in which the keys came. */
export type Shadow = Map<string, ShadowEntry>

export interface TabsRecord extends TabsSnapshot {
  deviceName: string
  updated: number
  /** It never leaves the main process in the clear. */
  claudeCode?: PhoneLink
}

/** What other computers have and is only shown here. */
export interface RemoteData {
  tabs: Record<string, { m: number; value: TabsRecord }>
  extOffers: Record<string, { m: number; name: string }>
  pagebotPending: { m: number; value: PagebotSetup } | null
}

export interface LocalSnapshot {
  L: Map<string, unknown>
  /** The keys that may be sent; without it, all. The others still count as present. */
  pushable?: ReadonlySet<string>
  /** The latest sessions of the store that holds the data, the last one being under way. */
  store?: readonly StoreState[]
}

/** A change from another computer. */
export interface PulledChange {
  k: string
  /** Absent for a deletion. */
  v?: unknown
  deleted: boolean
  m: number
  /** The local value as the merge has seen it; absent for none. The change is written only while it is still that. */
  local?: unknown
}

export interface ApplyResult {
  /** What became of each change. One that is absent was not written, as its local value had changed meanwhile. */
  written: Map<string, { seen: boolean; readback?: unknown }>
  /** The local store after the last change. */
  store?: StoreState
}

/** Some changes could not be written; `result` has those that were. */
export class ApplyError extends Error {
  override name = 'ApplyError'
  readonly result: ApplyResult

  constructor(cause: unknown, result: ApplyResult) {
    super(cause instanceof Error ? cause.message : String(cause), { cause })
    this.result = result
  }
}

/** Ties the merge to the place where one collection lives. */
export interface Adapter {
  validKey(key: string): boolean
  /** The value made valid and bounded; nothing when it is no good. Never throws. */
  norm(value: unknown, key: string): unknown
  hashOf(value: unknown): string
  extraOf?(value: unknown): number
  /** The server's version with what a join must not take from the local one. */
  joined?(theirs: unknown, ours: unknown): unknown
  /** A value that is gone here deletes nothing elsewhere. */
  dropSilently(key: string, entry: ShadowEntry, now: number): boolean
  /** Nothing when the collection sits this run out. */
  snapshot(run: RunContext): Promise<LocalSnapshot | undefined>
  apply(changes: readonly PulledChange[], run: RunContext): Promise<ApplyResult>
}

/**
 * How far a session of a local store had come: each time that a store is opened, its changes belong to a session of
 * another name. Sync remembers the last one that it knew. A store that does not know that session, or not so much of it,
 * was lost or put back from an old copy, and what it lacks must not pass for the user's deletions.
 */
export interface StoreState {
  id: string
  changes: number
  /** Of the history: what nobody had visited since then was forgotten in that session. */
  forgotUntil?: number
}

/** What the adapters share during one run. */
export interface RunContext {
  sync: SyncContext
  /** Ends every wait of the run. */
  signal: AbortSignal
  /** Nothing that was read earlier in the run will do. */
  isAnew?: boolean
}

/** The time, which tests set. */
export interface Clock {
  now(): number
  /** Calls back later; the result takes that back. */
  after(delay: number, callback: () => void): () => void
}
