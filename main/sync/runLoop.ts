import { cleanText } from '../../ext/cleanText.ts'
import { COLLECTIONS, type Collection } from '../../messages/sync.ts'
import { messageOf } from '../util/errors.ts'
import { oneAtATime } from '../util/overlap.ts'
import type { SyncContext } from './context.ts'
import { abortError, isAbort, KeyChangedError, retrySeconds, SyncError, UnreachableError } from './errors.ts'
import {
  backingOff,
  canRun,
  effectiveTypes,
  makeClient,
  serverUrl,
  toExpired,
  toKeyChanged,
} from './phase.ts'
import { ORDER } from './records.ts'
import { removeOldRows } from './rotation.ts'
import { saveRemote, saveState } from './state.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
/** After the first failure, the second, and so on. The last one repeats. */
const BACKOFF_MIN = [1, 2, 4, 8, 16, 30]
const LONGEST_RETRY_AFTER = 3600

/** Between a change and the run that it starts. */
const DEBOUNCE: Readonly<Record<Collection, number>> = {
  settings: 5 * SECOND,
  profile: 5 * SECOND,
  shortcuts: 5 * SECOND,
  extensions: 5 * SECOND,
  pagebot: 5 * SECOND,
  history: 20 * SECOND,
  bookmarks: 20 * SECOND,
  tabs: MINUTE,
}

type SyncCollection = (sync: SyncContext, collection: Collection) => Promise<void>

function failureText(error: unknown): string {
  if (error instanceof UnreachableError || isAbort(error)) return 'Could not reach the sync server.'
  if (error instanceof SyncError) {
    const { status, body } = error
    if (status === 413) return 'Sync storage is full (quota). Some data was not synced.'
    if (status === 429) return 'The sync server asked to slow down. Sync will try again shortly.'
    if (status >= 500) return `The sync server had a problem (HTTP ${status}).`
    if (status > 0 && !body) return `The sync server gave an unexpected answer (HTTP ${status}).`
  }
  return `Sync failed: ${cleanText(messageOf(error), 200)}`
}

/**
 * Decides when sync runs. One run at a time takes all collections that are switched on, and whoever asks for a run is
 * answered by one that began afterwards.
 */
export function createRunLoop(sync: SyncContext, syncCollection: SyncCollection) {
  const { clock, runtime } = sync
  const exclusive = oneAtATime()
  let isLooping = false
  let waiters: (() => void)[] = []
  let dropRetry: (() => void) | undefined
  const notices = new Set<number>()

  function cancelRetry(): void {
    dropRetry?.()
    dropRetry = undefined
    runtime.nextRetryAt = null
  }

  function scheduleRetry(delay: number): void {
    cancelRetry()
    runtime.nextRetryAt = clock.now() + delay
    dropRetry = clock.after(delay, () => {
      cancelRetry()
      requestRun()
    })
  }

  async function handleRunError(error: unknown): Promise<void> {
    if (runtime.userAborted) return
    if (error instanceof KeyChangedError) return toKeyChanged(sync, error)
    if (error instanceof SyncError && error.status === 401) return toExpired(sync)

    runtime.failed = true
    runtime.failures++
    runtime.lastErrorStatus = error instanceof SyncError ? error.status : null
    sync.state.lastError = failureText(error)
    if (!(error instanceof SyncError || error instanceof UnreachableError)) {
      // Never with its fields, which can name pages.
      console.warn('sync: run failed', error instanceof Error ? error.stack : error)
    }
    if (error instanceof SyncError && error.status === 429) {
      const seconds = retrySeconds(error)
      return scheduleRetry((seconds > 0 ? Math.min(seconds, LONGEST_RETRY_AFTER) : 60) * SECOND)
    }
    scheduleRetry((BACKOFF_MIN[runtime.failures - 1] ?? BACKOFF_MIN.at(-1)!) * MINUTE)
  }

  async function syncAll(signal: AbortSignal): Promise<void> {
    const types = effectiveTypes(sync)
    let refusal: SyncError | undefined
    for (const collection of ORDER.filter(name => types[name])) {
      if (!canRun(sync)) return
      if (signal.aborted) throw abortError()
      try {
        await syncCollection(sync, collection)
      } catch (error) {
        // The others may still find room, such as the open tabs.
        if (!(error instanceof SyncError && error.status === 413)) throw error
        refusal = error
        console.warn(`sync: ${collection} was refused, the sync storage is full`)
      }
    }
    if (canRun(sync)) await removeOldRows(sync)
    if (refusal) throw refusal
  }

  function succeed(): void {
    sync.state.lastSync = clock.now()
    sync.state.lastError = null
    // Earlier versions did not write it down at the sign-in.
    sync.state.accountServer = serverUrl(sync)
    runtime.failed = false
    runtime.failures = 0
    runtime.lastErrorStatus = null
    cancelRetry()
  }

  async function runOnce(): Promise<void> {
    if (!canRun(sync)) return
    const abort = new AbortController()
    const { client } = sync
    runtime.syncing = true
    runtime.abort = abort
    runtime.counts = { pushed: 0, pulled: 0, skipped: 0, tooLarge: 0 }
    client.abortSignal = abort.signal
    sync.emitStatus()
    try {
      await syncAll(abort.signal)
      if (canRun(sync)) succeed()
    } catch (error) {
      await handleRunError(error)
    }
    if (sync.remoteDirty) await saveRemote(sync)
    runtime.syncing = false
    runtime.abort = null
    client.abortSignal = null
    if (runtime.rebuildClient) {
      runtime.rebuildClient = false
      makeClient(sync)
    }
    sync.installedCache = await sync.profile.installedStoreIds()
    await saveState(sync)
    sync.emitStatus()
  }

  async function runLoop(): Promise<void> {
    isLooping = true
    while (waiters.length > 0) {
      const served = await exclusive(async () => {
        const served = waiters
        waiters = []
        runtime.userAborted = false
        await runOnce().catch(error => console.warn('sync: run error', error))
        if (!runtime.userAborted) return served
        // They get another run, after what has stopped this one.
        waiters.push(...served)
        return []
      })
      for (const answer of served) answer()
    }
    isLooping = false
  }

  function requestRun(): Promise<void> {
    const answered = new Promise<void>(resolve => waiters.push(resolve))
    if (!isLooping) runLoop()
    return answered
  }

  return {
    exclusive,
    requestRun,
    cancelRetry,

    /** Ends the run in progress: whoever calls this must not wait for a slow server. */
    abortRun(): void {
      if (!runtime.abort || runtime.userAborted) return
      runtime.userAborted = true
      runtime.abort.abort()
    },

    /** Something of this kind has changed here. */
    notify(collection: Collection): void {
      const isWanted = COLLECTIONS.includes(collection) && effectiveTypes(sync)[collection]
      if (!isWanted || !canRun(sync) || sync.state.paused || backingOff(sync)) return
      const delay = DEBOUNCE[collection]
      if (notices.has(delay)) return
      notices.add(delay)
      clock.after(delay, () => {
        notices.delete(delay)
        if (canRun(sync) && !backingOff(sync)) requestRun()
      })
    },
  }
}
