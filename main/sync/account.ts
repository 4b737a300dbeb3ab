import { createHash, randomBytes } from 'node:crypto'
import { swallow } from '../../platform/debug.ts'
import type { SignInAnswer, SyncClient } from './client.ts'
import type { SyncContext } from './context.ts'
import { isKeyCheck, subKeys } from './crypto.ts'
import { isElsewhere, makeClient, phase, serverUrl } from './phase.ts'
import { clearSyncData, saveState } from './state.ts'

/** Which account a profile belongs to, from a sign-in to the sign-out. */

export type AccountResult =
  { ok: true; code?: 'other-account'; previousEmail?: string } | { ok: false; code?: string; error: string }

export const refusal = (error: string, code?: string): AccountResult => ({ ok: false, code, error })

const accountKeyOf = (email: string) => createHash('sha256').update(email).digest('hex')

/** Takes up the sign-in that was kept. One at another server stays for whoever goes back to that. */
export async function loadSignIn(sync: SyncContext): Promise<void> {
  const { files, runtime, state } = sync
  if (isElsewhere(sync)) return
  if (runtime.canEncrypt) sync.secret = (await files.loadSecret()) ?? sync.secret
  // Nobody has signed out: the keyring is locked, or the profile was copied from another computer.
  if (!sync.secret.token && Object.keys(state.joined).length > 0) state.reason ??= 'expired'
}

/** The remembered sync key is still the account's, so that nobody has to enter the passphrase. */
async function hasCurrentKey(sync: SyncContext, client: SyncClient): Promise<boolean> {
  const { state, secret } = sync
  if (!secret.syncKey || state.keyGen === null) return false
  const { key_gen, key_check, version } = await client.getKeys()
  const remembered = subKeys(Buffer.from(secret.syncKey, 'base64'))
  if (key_gen !== state.keyGen || !isKeyCheck(remembered, Buffer.from(key_check, 'base64'))) return false
  state.keyVersion = version
  return true
}

/** Takes up the account that a client has signed in to. */
export async function finishSignIn(
  sync: SyncContext,
  client: SyncClient,
  { account, keys_set }: SignInAnswer,
  typedEmail: string,
  deviceName: string,
): Promise<AccountResult> {
  const { state, secret } = sync
  const email = (account.email ?? typedEmail).toLowerCase()
  const accountKey = accountKeyOf(email)
  const createdAt = account.created_at
  const accountServer = serverUrl(sync)
  const isOther = state.accountKey !== null && state.accountKey !== accountKey
  const isMadeAnew = state.accountCreatedAt && createdAt && state.accountCreatedAt !== createdAt
  // What was agreed on with one server says nothing of another's data, not even where that began as a copy.
  const isNewServer = state.accountServer !== accountServer
  if (isOther || isMadeAnew || isNewServer) {
    await clearSyncData(sync)
    state.dismissedOffers = []
  }

  // The user's data still belongs to the account before, until they agree to another one.
  if (isOther && !state.confirmAccount) {
    state.confirmPrev = {
      accountKey: state.accountKey,
      email: state.email,
      createdAt: state.accountCreatedAt,
    }
    state.confirmAccount = state.email ?? 'another account'
  } else if (state.confirmPrev?.accountKey === accountKey) {
    state.confirmPrev = null
    state.confirmAccount = null
  }

  Object.assign(state, { email, accountKey, accountCreatedAt: createdAt, accountServer, deviceName })
  state.deviceId ??= randomBytes(16).toString('hex')
  state.reason = null
  state.lastError = null
  state.passphraseMode = keys_set ? 'unlock' : 'create'
  const isKeyedIn = keys_set && (await hasCurrentKey(sync, client).catch(swallow)) === true
  if (!isKeyedIn) secret.syncKey = null
  if (!keys_set) {
    state.keyGen = null
    state.keyVersion = null
  }

  try {
    // First: after a crash in between, the token would open an account that the user has not agreed to.
    await sync.files.saveState(state)
    secret.token = client.token
    await sync.files.saveSecret(secret)
  } catch (error) {
    secret.token = null
    return refusal(`Could not save the sign-in securely: ${(error as Error).message}`)
  }
  makeClient(sync)
  if (state.confirmAccount) return { ok: true, code: 'other-account', previousEmail: state.confirmAccount }
  if (isKeyedIn) void sync.requestRun()
  return { ok: true }
}

/** The user agrees that this profile's data joins the new account. */
export async function confirmAccount(
  sync: SyncContext,
  { merge }: { merge: boolean },
): Promise<AccountResult> {
  if (phase(sync) !== 'confirm-account') return refusal('Nothing to confirm.')
  if (merge !== true) return refusal('Unknown choice.')
  sync.state.confirmAccount = null
  sync.state.confirmPrev = null
  await saveState(sync)
  void sync.requestRun()
  return { ok: true }
}

/** What a sign-out forgets on this computer. The account's name stays, to notice another one at the next sign-in. */
export async function localSignOutCleanup(sync: SyncContext): Promise<void> {
  const { state, runtime } = sync
  await clearSyncData(sync).catch(error => console.warn('sync: cannot remove its files', error))
  const { confirmPrev } = state
  if (confirmPrev) {
    state.accountKey = confirmPrev.accountKey
    state.email = confirmPrev.email
    state.accountCreatedAt = confirmPrev.createdAt
  }
  Object.assign(state, {
    deviceId: null,
    passphraseMode: null,
    reason: null,
    lastError: null,
    confirmAccount: null,
    confirmPrev: null,
  })
  runtime.failed = false
  runtime.failures = 0
  sync.cancelRetry()
  await saveState(sync)
  makeClient(sync)
}
