import { hostname } from 'node:os'
import { cleanText } from '../../ext/cleanText.ts'
import type { SyncStatus } from '../../messages/sync.ts'
import { swallow } from '../../platform/debug.ts'
import type { SyncContext } from './context.ts'
import { offers, remoteTabDevices } from './otherDevices.ts'
import { pagebotSummary } from './pagebotSetup.ts'
import { effectiveTypes, isElsewhere, pagebotAllowed, phase, serverUrl, unavailableReason } from './phase.ts'

export const MAX_DEVICE_NAME = 100

export async function defaultDeviceName({ profile }: SyncContext): Promise<string> {
  const computer = hostname() || 'This PC'
  const name = profile.isMain ? null : await profile.name().catch(swallow)
  return cleanText(name ? `${computer} - ${name}` : computer, MAX_DEVICE_NAME) || 'This PC'
}

async function waitingSetup(sync: SyncContext): Promise<SyncStatus['pagebotPending']> {
  const { pagebotPending } = sync.remote
  if (!pagebotPending || ['unavailable', 'signed-out', 'confirm-account'].includes(phase(sync))) return null
  const summary = await pagebotSummary(sync, pagebotPending.value).catch(swallow)
  return { m: pagebotPending.m, summary: summary ?? null }
}

/** Everything that a window shows of sync. */
export async function status(sync: SyncContext): Promise<SyncStatus> {
  const deviceName = sync.state.deviceName ?? (await defaultDeviceName(sync))
  const pagebotPending = await waitingSetup(sync)
  const { state, secret, runtime } = sync
  const current = phase(sync)
  const isUnavailable = current === 'unavailable'
  const needsUser = current === 'signed-out' || current === 'needs-passphrase'
  return {
    state: current,
    reason: unavailableReason(sync) ?? (needsUser && !isElsewhere(sync) ? state.reason : null),
    passphraseMode: current === 'needs-passphrase' ? (state.passphraseMode ?? 'unlock') : null,
    previousEmail: current === 'confirm-account' ? state.confirmAccount : null,
    syncing: runtime.syncing,
    paused: state.paused,
    email: state.email,
    deviceName,
    deviceId: state.deviceId,
    serverUrl: serverUrl(sync),
    serverUrlIsDefault: !state.serverUrl,
    defaultServerUrl: sync.defaultServerUrl,
    serverUrlLocked: secret.token !== null,
    types: effectiveTypes(sync),
    pagebotAllowed: pagebotAllowed(sync),
    lastSync: state.lastSync,
    lastError: state.lastError,
    nextRetryAt: runtime.nextRetryAt,
    counts: { ...runtime.counts },
    offers: isUnavailable ? 0 : offers(sync).length,
    remoteTabDevices: isUnavailable ? 0 : remoteTabDevices(sync).length,
    pagebotPending,
  }
}
