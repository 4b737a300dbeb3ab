import { abortError, isAbort } from '../errors.ts'
import { DAY, HISTORY_AGE, HOUR, type ShadowEntry, timeAfter } from '../records.ts'
import { eachInSlices } from '../slices.ts'
import { deletion, hasKept, restoreStaged, stage, surelyPast, type Turn } from './turn.ts'

const MASS_DELETE_MIN = 20
const RECHECK_PAUSE = 1500

/** Whether so many items of one collection are gone that a broken store is likelier than the user. */
export const isMassDelete = (deleted: number, before: number): boolean =>
  deleted >= MASS_DELETE_MIN && deleted > before / 2

/** A change that an earlier turn has sent, if nothing is known of the item since. */
function unansweredChange({ unanswered, shadow, staged }: Turn, key: string) {
  const change = unanswered.get(key)
  return change && !staged.has(key) && change.m > (shadow.get(key)?.m ?? 0) ? change : undefined
}

/** When a change was made, as far as sync can tell. Sent once more, it is no newer: others may have seen it by now. */
function timeOf(sent: ReturnType<typeof unansweredChange>, hash: string, now: number): number {
  if (!sent) return now
  return sent.hash === hash ? sent.m : Math.max(now, timeAfter(sent.m))
}

/** Stages what is new or other here than what was last agreed on. */
export async function stageEdits(turn: Turn, except?: ReadonlySet<string>): Promise<void> {
  const { sync, collection, adapter, local, shadow } = turn
  const now = sync.clock.now()
  // An edit made while another computer's bot setup waits is the newer one.
  const floor = (collection === 'pagebot' && sync.remote.pagebotPending?.m) || 0
  await eachInSlices(local.L, ([key, value]) => {
    if (except?.has(key)) return
    const hash = adapter.hashOf(value)
    const entry = shadow.get(key)
    const sent = unansweredChange(turn, key)
    if (entry && !entry.deleted && entry.hash === hash && !sent) {
      if (!entry.seen) shadow.set(key, { ...entry, seen: true })
      return
    }
    if (local.pushable && !local.pushable.has(key)) return
    const extra = adapter.extraOf?.(value) ?? 0
    // By a wrong clock this computer has forgotten a later visit, which `forgottenTooEarly` gets back.
    if (entry && !entry.seen && extra < entry.extra) return
    const next = timeAfter(Math.max(entry?.m ?? 0, floor))
    // A page can get another title without a visit, from a bookmark that was pulled. That is no reason to bring it back
    // where the user has deleted it since.
    const isSideEffect = extra > 0 && entry !== undefined && !entry.deleted && entry.extra === extra
    const m = isSideEffect ? next : Math.max(timeOf(sent, hash, now), next)
    stage(turn, key, { kind: 'up', isSideEffect }, { m, hash, deleted: false, seen: true, extra })
  })
}

/** Stages the end of a history row that everybody forgets by now, at about the same time on every computer. */
function stageAged(turn: Turn, key: string, { m, extra }: ShadowEntry, now: number): void {
  const time = Math.max(timeAfter(m), Math.min(now, extra + HISTORY_AGE))
  stage(turn, key, { kind: 'del', aged: true }, deletion(time))
}

/** Stages what was agreed on and is no longer here. */
export async function stageDeletions(turn: Turn): Promise<void> {
  const { sync, collection, adapter, local, shadow } = turn
  const now = sync.clock.now()
  const past = surelyPast(sync)
  await eachInSlices([...shadow], ([key, entry]) => {
    if (entry.deleted || local.L.has(key)) return
    const isHistory = collection === 'history'
    if (isHistory && entry.extra < past - HISTORY_AGE + HOUR) {
      stageAged(turn, key, entry, past)
    } else if (!entry.seen) {
      return
    } else if (isHistory && (entry.extra < turn.forgotUntil || adapter.dropSilently(key, entry, now))) {
      // With a clock that was ahead, the store has forgotten the row too early. `forgottenTooEarly` gets it back.
      shadow.set(key, { ...entry, seen: false })
    } else if (adapter.dropSilently(key, entry, now)) {
      shadow.delete(key)
    } else {
      const made = timeOf(unansweredChange(turn, key), '', now)
      stage(turn, key, { kind: 'del' }, deletion(Math.max(made, timeAfter(entry.m))))
    }
  })
}

/** History rows that a wrong clock has cost this computer, once the clock is right again. */
export function forgottenTooEarly({ sync, collection, adapter, local, shadow }: Turn): string[] {
  if (collection !== 'history') return []
  const latest = Math.max(sync.clock.now(), sync.client.serverTime ?? 0)
  const isLost = ({ deleted, seen, extra }: ShadowEntry) =>
    !deleted && !seen && extra > latest - HISTORY_AGE + HOUR
  return [...shadow].flatMap(([key, entry]) =>
    isLost(entry) && adapter.extraOf!(local.L.get(key)) < entry.extra ? [key] : [],
  )
}

function pause({ sync, run }: Turn, duration: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const cancel = sync.clock.after(duration, () => {
      run.signal.removeEventListener('abort', stop)
      resolve()
    })
    function stop(): void {
      cancel()
      reject(abortError())
    }
    if (run.signal.aborted) stop()
    else run.signal.addEventListener('abort', stop, { once: true })
  })
}

/** Looks again before very many deletions go out to every computer, and takes back those that were none. */
export async function confirmMassDelete(turn: Turn): Promise<void> {
  const { adapter, collection, run, local, staged } = turn
  const deleted = [...staged].flatMap(([key, { kind, aged }]) => (kind === 'del' && !aged ? [key] : []))
  if (!isMassDelete(deleted.length, local.L.size + deleted.length)) return
  console.warn(
    `sync: ${deleted.length} ${collection} deletions in one run, checking again before sending them`,
  )
  await pause(turn, RECHECK_PAUSE)
  const again = await adapter.snapshot({ ...run, isAnew: true }).catch(error => {
    if (isAbort(error)) throw error
  })
  const second = again && hasKept(turn.store, again) ? again : undefined
  const kept = deleted.filter(key => !second || second.L.has(key))
  for (const key of kept) {
    restoreStaged(turn, key)
    if (second) local.L.set(key, second.L.get(key))
  }
  if (kept.length > 0)
    console.warn(`sync: kept ${kept.length} ${collection} items that the first snapshot missed`)
}

/** How long a deletion is remembered; the server forgets its own after about 90 days. */
const tombstoneKeep = ({ collection }: Turn): number => (collection === 'history' ? 43 : 90) * DAY

export function pruneTombstones(turn: Turn): void {
  const { sync, shadow, staged } = turn
  const oldest = surelyPast(sync) - tombstoneKeep(turn)
  for (const [key, { deleted, m }] of shadow) {
    if (deleted && m < oldest && !staged.has(key)) shadow.delete(key)
  }
}
