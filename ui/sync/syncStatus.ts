import type { AnswerOf, DataOf, Payload } from '../../messages/define.ts'
import type { ToMain } from '../../messages/index.ts'
import { DEFAULT_SYNC_SERVER, type SyncStatus, type syncMessages } from '../../messages/sync.ts'
import { ipc, startRecord } from '../util/ipc.ts'

/** What is shown where nobody syncs, until the panel is opened. */
const UNKNOWN: SyncStatus = {
  state: 'signed-out',
  reason: null,
  passphraseMode: null,
  previousEmail: null,
  syncing: false,
  paused: false,
  email: null,
  deviceName: '',
  deviceId: null,
  serverUrl: DEFAULT_SYNC_SERVER,
  serverUrlIsDefault: true,
  defaultServerUrl: DEFAULT_SYNC_SERVER,
  serverUrlLocked: false,
  types: {
    history: true,
    bookmarks: true,
    tabs: true,
    settings: true,
    profile: true,
    shortcuts: true,
    extensions: true,
    pagebot: false,
  },
  pagebotAllowed: false,
  lastSync: null,
  lastError: null,
  nextRetryAt: null,
  counts: { pushed: 0, pulled: 0, skipped: 0, tooLarge: 0 },
  offers: 0,
  remoteTabDevices: 0,
  pagebotPending: null,
}

const listeners = new Set<() => void>()

/** The last word of the main process on sync. */
export let status = startRecord.sync ?? UNKNOWN

/** Sync itself is loaded only where somebody uses it, or asks for it. */
export const isStatusKnown = (): boolean => status !== UNKNOWN

export function applyStatus(next: SyncStatus): void {
  status = next
  for (const listener of listeners) listener()
}

export const onStatus = (listener: () => void): void => void listeners.add(listener)

interface Failure {
  ok: false
  error: string
  code?: undefined
}

type Request = keyof typeof syncMessages & keyof ToMain

/**
 * Gives the answer to a request, after its status has been applied. A request that fails is logged by its name alone:
 * it can hold a password, and the error can quote it.
 */
export async function ask<Name extends Request>(
  name: Name,
  ...data: Payload<DataOf<ToMain[Name]>>
): Promise<AnswerOf<ToMain[Name]> | Failure> {
  try {
    const answer = await ipc.invoke(name, ...data)
    if (answer && typeof answer === 'object' && 'status' in answer) applyStatus(answer.status as SyncStatus)
    return answer
  } catch {
    console.warn(`[sync] ${name} failed`)
    return { ok: false, error: 'Sync is not available right now. Try again.' }
  }
}

export async function loadStatus(): Promise<void> {
  const answer = await ask('sync:getStatus')
  if ('state' in answer) applyStatus(answer)
}
