import { isTooShort } from '../../ext/syncPassphrase.ts'
import { COLLECTIONS } from '../../messages/sync.ts'
import { swallow } from '../../platform/debug.ts'
import { asText } from '../util/json.ts'
import { type AccountResult, refusal } from './account.ts'
import type { KeyRecord, SyncClient } from './client.ts'
import type { SyncContext } from './context.ts'
import { KeyChangedError, KeyCheckError, SyncError, WrongPassphraseError } from './errors.ts'
import {
  answerFailure,
  checkOf,
  knownKeys,
  makeClient,
  phase,
  retire,
  serverUrl,
  toKeyChanged,
} from './phase.ts'
import { removeOldRows, rotateSyncKey } from './rotation.ts'
import { orderJoin, saveState, startFullResync } from './state.ts'

/** Of which the sync keys are remembered. */
const MAX_ACCOUNTS = 20
const WRONG_PASSPHRASE = refusal('That passphrase is not right.', 'wrong-passphrase')
const CONFLICT = refusal('The keys changed on another device. Try again.', 'conflict')
const KEY_CHECK = refusal(
  'The stored sync key failed its check. Ask for help before changing anything.',
  'key-check',
)

const statusOf = (error: unknown): number | undefined =>
  error instanceof SyncError ? error.status : undefined

/** Remembers the client's key. Gives how it follows on the one before. */
async function rememberKey(sync: SyncContext): Promise<'same' | 'newer' | 'other'> {
  const { state, secret, client, files } = sync
  const syncKey = client.syncKey!.toString('base64')
  // First: with a key that is known but was not kept, the next try would not see that the data has to be merged anew.
  if (secret.syncKey !== syncKey) await files.saveSecret({ ...secret, syncKey })
  const known = knownKeys(sync)
  const check = client.keyCheck
  const isNewer = known !== undefined && client.keyGen > known.keyGen
  const relation = known?.check === check ? 'same' : isNewer ? 'newer' : 'other'
  const retired = known?.retired ?? []
  const account = { server: serverUrl(sync), accountKey: state.accountKey ?? '' }
  const keys = { ...account, check, keyGen: client.keyGen, retired }
  if (relation === 'newer') retire(keys, known!.check)
  state.knownKeys = [...state.knownKeys.filter(each => each !== known), keys].slice(-MAX_ACCOUNTS)
  secret.syncKey = syncKey
  state.keyGen = client.keyGen
  state.keyVersion = client.keyVersion
  return relation
}

/** The client has got its key, and sync can begin. */
async function afterKeysReady(sync: SyncContext): Promise<AccountResult> {
  const { state } = sync
  const isKeyChanged = state.reason === 'key-changed'
  const relation = await rememberKey(sync)
  // What was agreed on under a key that is no ancestor of this one says nothing of the server's data.
  if (relation === 'other') await orderJoin(sync, COLLECTIONS)
  else if (isKeyChanged || relation === 'newer') await startFullResync(sync)
  state.reason = null
  state.passphraseMode = null
  // Written by the first run in any case: later, a missing file is a lost one.
  sync.remoteDirty = true
  await saveState(sync)
  makeClient(sync)
  void sync.requestRun()
  return { ok: true }
}

/** Gives the account its first sync key. */
export async function setupPassphrase(
  sync: SyncContext,
  argument: { passphrase: string },
): Promise<AccountResult> {
  const { state, client } = sync
  if (phase(sync) !== 'needs-passphrase' || state.passphraseMode !== 'create') {
    return refusal('Sync is not waiting for a new passphrase.')
  }
  const passphrase = asText(argument.passphrase)
  if (isTooShort(passphrase)) return refusal('Use at least 8 characters.', 'too-short')
  try {
    await client.setupKeys(passphrase)
  } catch (error) {
    if (statusOf(error) !== 409) return answerFailure(sync, error)
    state.passphraseMode = 'unlock'
    await saveState(sync)
    // It was this computer, when the answer to an earlier try was lost or the key could not be kept.
    if (client.unconfirmedKey || !client.isLocked) return unlock(sync, argument)
    return refusal('Sync was already set up from another device. Enter that passphrase.', 'keys-exist')
  }
  return afterKeysReady(sync)
}

export async function unlock(sync: SyncContext, argument: { passphrase: string }): Promise<AccountResult> {
  const { state, client } = sync
  if (phase(sync) !== 'needs-passphrase') return refusal('Sync is not waiting for a passphrase.')
  const passphrase = asText(argument.passphrase)
  if (!passphrase) return WRONG_PASSPHRASE
  try {
    const record = await client.getKeys()
    const syncKey = await client.openKeyRecord(passphrase, record)
    // The user may have changed it because somebody else knows it.
    if (knownKeys(sync)?.retired.includes(checkOf(syncKey))) throw new KeyCheckError()
    client.useStoredKey(syncKey, record.version, record.key_gen)
  } catch (error) {
    if (error instanceof WrongPassphraseError) return WRONG_PASSPHRASE
    if (error instanceof KeyCheckError) return KEY_CHECK
    if (statusOf(error) === 0) {
      return refusal(
        'The sync server asked for unsafe key settings, so the passphrase was not tried.',
        'bad-kdf',
      )
    }
    if (statusOf(error) !== 404) return answerFailure(sync, error)
    state.passphraseMode = 'create'
    await saveState(sync)
    return refusal('No sync passphrase is set up yet. Choose one.')
  }
  return afterKeysReady(sync)
}

/** Gives the sync key. After a change that held without anybody knowing, only the new passphrase opens the record. */
async function openForChange(client: SyncClient, record: KeyRecord, current: string, next: string) {
  try {
    return await client.openKeyRecord(current, record)
  } catch (error) {
    if (record.wrapped_key !== client.unconfirmedKey) throw error
    return client.openKeyRecord(next, record)
  }
}

/** Remembers the key after a change of the passphrase, which may have brought a new one. */
async function keepChange(sync: SyncContext): Promise<void> {
  const before = sync.secret.syncKey
  try {
    await rememberKey(sync)
  } catch (error) {
    // The next run meets the new key as if another computer had made it, and the user enters its passphrase.
    makeClient(sync)
    void sync.requestRun()
    throw error
  }
  if (sync.secret.syncKey === before) return saveState(sync)
  // Other computers may have sent something under the old key meanwhile.
  await startFullResync(sync)
  await removeOldRows(sync).catch(swallow)
}

/** With `rotate` the account gets a new sync key too, and its data is encrypted anew. */
export async function changePassphrase(
  sync: SyncContext,
  argument: { current: string; next: string; rotate: boolean },
): Promise<AccountResult> {
  if (!['idle', 'error', 'paused'].includes(phase(sync))) return refusal('Turn sync on first.')
  const next = asText(argument.next)
  if (isTooShort(next)) {
    return refusal('Use at least 8 characters for the new passphrase.', 'too-short')
  }
  const { client } = sync
  try {
    const record = await client.getKeys()
    const syncKey = await openForChange(client, record, asText(argument.current), next)
    if (record.wrapped_key === client.unconfirmedKey) {
      client.useStoredKey(syncKey, record.version, record.key_gen)
      await keepChange(sync)
    }
    if (record.key_gen !== client.keyGen || !syncKey.equals(client.syncKey!)) {
      // Until a run has met the new key, each further try would end here.
      void sync.requestRun()
      return CONFLICT
    }
    client.keyVersion = record.version
    if (argument.rotate === true) sync.client = await rotateSyncKey(sync, next)
    else await client.changePassphrase(next)
  } catch (error) {
    if (error instanceof WrongPassphraseError) return WRONG_PASSPHRASE
    if (error instanceof KeyChangedError) await toKeyChanged(sync, error)
    if (error instanceof KeyChangedError || [409, 412, 428].includes(statusOf(error) ?? 0)) return CONFLICT
    return answerFailure(sync, error)
  }
  await keepChange(sync)
  return { ok: true }
}
