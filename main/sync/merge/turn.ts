import type { Collection } from '../../../messages/sync.ts'
import type { SyncContext } from '../context.ts'
import type {
  Adapter,
  LocalSnapshot,
  RunContext,
  Shadow,
  ShadowEntry,
  StoreState,
  Unanswered,
} from '../records.ts'

/** A change of this computer that the server is to get. */
interface StagedChange {
  kind: 'up' | 'del'
  /** The shadow's entry before this turn; absent when the key was new. */
  prev?: ShadowEntry
  /** History that has grown too old, and was not deleted by anybody. */
  aged?: boolean
  /** Nobody has changed the item itself. */
  isSideEffect?: boolean
}

/** One collection's part of a run, between its snapshot and the last write. */
export interface Turn {
  readonly sync: SyncContext
  readonly collection: Collection
  readonly adapter: Adapter
  readonly run: RunContext
  readonly local: LocalSnapshot
  /** Nothing is deleted, and the server's version wins. */
  isJoin: boolean
  readonly shadow: Shadow
  readonly staged: Map<string, StagedChange>
  /** From earlier turns, until this one sends. */
  unanswered: Unanswered
  /** Since the last turn, the history has forgotten what nobody had visited since then. */
  readonly forgotUntil: number
  /** The local store that the shadow speaks of. */
  store: StoreState | null
  /** A bot setup that this turn has brought waits for the user. */
  hasNewSetup: boolean
  /** Writes the shadow, or this other one, if that is news. */
  save(items?: Shadow): Promise<void>
  /** Forgets all that was agreed on: the server is no longer the one it was. */
  joinAgain(): Promise<void>
}

/** Sets a key's entry for a change that is to be sent. The first entry of the turn is kept, in case it is not. */
export function stage(
  { shadow, staged }: Turn,
  key: string,
  change: Omit<StagedChange, 'prev'>,
  entry: ShadowEntry,
): void {
  const known = staged.get(key)
  staged.set(key, { ...change, prev: known ? known.prev : shadow.get(key) })
  shadow.set(key, entry)
}

/** Puts an entry back as it was, which may mean that there was none. */
export function putBack(shadow: Shadow, key: string, prev: ShadowEntry | undefined): void {
  if (prev) shadow.set(key, prev)
  else shadow.delete(key)
}

export function restoreStaged({ shadow, staged }: Turn, key: string): void {
  const change = staged.get(key)
  if (!change) return
  putBack(shadow, key, change.prev)
  staged.delete(key)
}

export const deletion = (m: number): ShadowEntry => ({ m, hash: '', deleted: true, seen: false, extra: 0 })

/**
 * The earlier of this computer's time and the server's, for whatever grows too old: a clock that is far ahead must not
 * delete anything. Before the server has told its time nothing is too old.
 */
export function surelyPast({ clock, client }: SyncContext): number {
  return Math.min(clock.now(), client.serverTime ?? 0)
}

/** Whether the local store still has all that it had at an earlier time. */
export const hasKept = (known: StoreState | null | undefined, { store = [] }: LocalSnapshot): boolean =>
  !known || store.some(({ id, changes }) => id === known.id && changes >= known.changes)

/** Until when a history has forgotten pages by itself since an earlier time; 0 for not at all. */
export function forgottenSince(known: StoreState | null, { store = [] }: LocalSnapshot): number {
  const from = store.findIndex(({ id }) => id === known?.id)
  const times = store.slice(Math.max(from, 0)).map(({ forgotUntil = 0 }) => forgotUntil)
  if (from >= 0 && times[0] === known?.forgotUntil) times[0] = 0
  return Math.max(0, ...times)
}
