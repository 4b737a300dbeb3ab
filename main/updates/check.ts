import { isRecord } from '../../messages/define.ts'
import type { Update } from '../../messages/updates.ts'
import { compareVersions } from '../util/processRunner.ts'
import { openStore } from '../util/store.ts'
import { readUpdate } from './feed.ts'

const DAY = 86_400_000

interface UpdateState {
  availableUpdate?: Update
  /** When the last automatic check began. */
  updateLastCheck: number
  /** The profile's place in every staged rollout, from 0 to 1. It is drawn once. */
  updateRandomNumber?: number
}

interface CheckOptions {
  file: string
  runningVersion: string
  /** Gives the newest release, if the feed names one; fails with a sentence. */
  fetchLatest(): Promise<Update | undefined>
  onChange(update: Update | null): void
}

export type UpdateCheck = ReturnType<typeof openUpdateCheck>

function readState(stored: unknown): UpdateState | undefined {
  if (!isRecord(stored)) return undefined
  const { availableUpdate, updateLastCheck, updateRandomNumber } = stored
  return {
    availableUpdate: readUpdate(availableUpdate),
    updateLastCheck: Number(updateLastCheck) || 0,
    updateRandomNumber: typeof updateRandomNumber === 'number' ? updateRandomNumber : undefined,
  }
}

/** What is known of newer versions. A check that fails leaves it as it was. */
export function openUpdateCheck({ file, runningVersion, fetchLatest, onChange }: CheckOptions) {
  const store = openStore<UpdateState>({ file, read: readState, empty: () => ({ updateLastCheck: 0 }) })
  const state = store.value

  const ifNewer = (update: Update | undefined) =>
    update && compareVersions(runningVersion, update.version) === 1 ? update : undefined

  function keep(update: Update | undefined): void {
    state.availableUpdate = update
    store.save()
    onChange(update ?? null)
  }

  function isRolledOut({ availabilityPercent }: Update): boolean {
    if (availabilityPercent === null) return true
    state.updateRandomNumber ??= Math.random()
    return state.updateRandomNumber < availabilityPercent
  }

  return {
    /** Nothing once the user has installed it. */
    storedUpdate: (): Update | undefined => ifNewer(state.availableUpdate),

    /** Also after a clock that was ahead has been put right. */
    isDue: (): boolean => Math.abs(Date.now() - state.updateLastCheck) > DAY,

    async getAvailableUpdates(): Promise<void> {
      state.updateLastCheck = Date.now()
      store.save()
      const update = ifNewer(await fetchLatest())
      keep(update && isRolledOut(update) ? update : undefined)
    },

    /** Whoever asks is told, whatever the rollout says. */
    async checkNow(): Promise<Update | undefined> {
      const update = ifNewer(await fetchLatest())
      keep(update)
      return update
    },
  }
}
