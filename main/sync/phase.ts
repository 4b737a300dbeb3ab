import type { Collection, SyncPhase } from '../../messages/sync.ts'
import { swallow } from '../../platform/debug.ts'
import { isUnsetAddress } from '../util/serviceAddress.ts'
import type { KnownKeys, SyncContext } from './context.ts'
import { keyCheck, subKeys } from './crypto.ts'
import { type KeyChangedError, SyncError } from './errors.ts'
import { errorText } from './errorText.ts'
import { saveState } from './state.ts'

/** What the state of an engine means, and the ways in which it falls back. */

export const serverUrl = ({ state, defaultServerUrl }: SyncContext): string =>
  state.serverUrl ?? defaultServerUrl

/** The last sign-in was at another server than the one that is set now. */
export const isElsewhere = (sync: SyncContext): boolean =>
  sync.state.accountServer !== null && sync.state.accountServer !== serverUrl(sync)

/** No server comes with the browser: somebody has to name one. */
export const hasServer = (sync: SyncContext): boolean => !isUnsetAddress(new URL(serverUrl(sync)))

export function unavailableReason({ profile, runtime }: SyncContext): 'guest' | 'no-secure-storage' | null {
  if (profile.isGuest) return 'guest'
  return runtime.ready && !runtime.canEncrypt ? 'no-secure-storage' : null
}

export function phase(sync: SyncContext): SyncPhase {
  const { state, secret, runtime, client } = sync
  if (unavailableReason(sync)) return 'unavailable'
  if (!secret.token) return 'signed-out'
  if (state.confirmAccount) return 'confirm-account'
  if (!secret.syncKey || client.isLocked) return 'needs-passphrase'
  if (runtime.syncing) return 'syncing'
  if (state.paused) return 'paused'
  return runtime.failed ? 'error' : 'idle'
}

export const canRun = (sync: SyncContext): boolean =>
  sync.runtime.ready && ['idle', 'error', 'syncing'].includes(phase(sync))

/** The last run has failed, and its retry waits. */
export const backingOff = ({ runtime, clock }: SyncContext): boolean =>
  runtime.failed && runtime.nextRetryAt !== null && clock.now() < runtime.nextRetryAt

export function pagebotAllowed({ profile }: SyncContext): boolean {
  try {
    return profile.isMain && !profile.isGuest && profile.isPagebotAvailable()
  } catch {
    return false
  }
}

export const effectiveTypes = (sync: SyncContext): Record<Collection, boolean> => ({
  ...sync.state.types,
  pagebot: sync.state.types.pagebot && pagebotAllowed(sync),
})

/** The keys that this computer has used for the account that it belongs to. */
export const knownKeys = (sync: SyncContext): KnownKeys | undefined =>
  sync.state.knownKeys.find(
    ({ server, accountKey }) => server === serverUrl(sync) && accountKey === sync.state.accountKey,
  )

export const checkOf = (syncKey: Buffer): string => keyCheck(subKeys(syncKey)).toString('base64')

/** Takes up the token and the key that are remembered. */
export function makeClient(sync: SyncContext): void {
  const { token, syncKey } = sync.secret
  const { email, keyVersion, keyGen } = sync.state
  sync.client = sync.createClient({ token, email })
  if (!token || !syncKey || keyGen === null) return
  const key = Buffer.from(syncKey, 'base64')
  const latest = knownKeys(sync)?.check ?? checkOf(key)
  // Key and generation lie in two files. What is sealed with the key of another generation, nobody can open.
  if (key.length === 32 && checkOf(key) === latest) sync.client.useStoredKey(key, keyVersion ?? 1, keyGen)
  else sync.secret.syncKey = null
}

/** A run keeps the client that it began with. */
function rebuildClientSoon(sync: SyncContext): void {
  if (sync.runtime.syncing) sync.runtime.rebuildClient = true
  else makeClient(sync)
}

async function fallBack(sync: SyncContext): Promise<void> {
  sync.runtime.failed = false
  sync.cancelRetry()
  await sync.files.saveSecret(sync.secret).catch(swallow)
  await saveState(sync)
  rebuildClientSoon(sync)
}

/** The server takes the token no more. The sync key stays for the next sign-in. */
export async function toExpired(sync: SyncContext): Promise<void> {
  sync.secret.token = null
  sync.state.reason = 'expired'
  await fallBack(sync)
}

export function retire(keys: KnownKeys, check: string): void {
  if (!keys.retired.includes(check)) keys.retired.push(check)
}

/** Another computer has changed the sync key. */
export async function toKeyChanged(sync: SyncContext, { currentKeyGen }: KeyChangedError): Promise<void> {
  const known = knownKeys(sync)
  // From now on a server that offers this key brings back one that somebody else may know.
  if (known && currentKeyGen > known.keyGen) retire(known, known.check)
  sync.secret.syncKey = null
  sync.state.reason = 'key-changed'
  sync.state.passphraseMode = 'unlock'
  await fallBack(sync)
}

/** What the user is told of a request that has failed, once the state says the same. */
export async function answerFailure(
  sync: SyncContext,
  error: unknown,
): Promise<{ ok: false; error: string }> {
  if (error instanceof SyncError && error.status === 401) await toExpired(sync)
  return { ok: false, error: errorText(error) }
}
