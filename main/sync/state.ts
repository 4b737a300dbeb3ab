import { isRecord } from '../../messages/define.ts'
import { COLLECTIONS, type Collection } from '../../messages/sync.ts'
import { messageOf } from '../util/errors.ts'
import { asRecord } from '../util/json.ts'
import type { KnownKeys, StoredShadow, SyncContext, SyncState } from './context.ts'
import type { RemoteData } from './records.ts'
import { checkServerUrl } from './serverUrl.ts'
import { isCount, isStr } from './values.ts'

export const freshState = (): SyncState => ({
  v: 1,
  serverUrl: null,
  email: null,
  accountKey: null,
  accountCreatedAt: null,
  accountServer: null,
  forceFull: {},
  deviceId: null,
  deviceName: null,
  types: Object.fromEntries(COLLECTIONS.map(name => [name, name !== 'pagebot'])) as SyncState['types'],
  paused: false,
  keyVersion: null,
  keyGen: null,
  knownKeys: [],
  cursors: {},
  joined: {},
  lastSync: null,
  lastError: null,
  dismissedOffers: [],
  reason: null,
  passphraseMode: null,
  confirmAccount: null,
  confirmPrev: null,
})

export const freshRemote = (): RemoteData => ({ tabs: {}, extOffers: {}, pagebotPending: null })

const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean'
const textOrNull = (value: unknown): string | null => (isStr(value, 4096) ? value : null)
const countOrNull = (value: unknown): number | null => (isCount(value) ? value : null)
const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(each => isStr(each, 100)) : []
const oneOf = <Value>(value: unknown, values: readonly Value[]): Value | null =>
  values.includes(value as Value) ? (value as Value) : null

function perCollection<Value>(
  value: unknown,
  isGood: (value: unknown) => value is Value,
): Partial<Record<Collection, Value>> {
  const record = asRecord(value)
  return Object.fromEntries(
    COLLECTIONS.filter(name => isGood(record[name])).map(name => [name, record[name]]),
  )
}

function readKnownKeys(value: unknown): KnownKeys[] {
  if (!isRecord(value) || !isStr(value.accountKey, 100) || !isStr(value.server, 4096)) return []
  const { server, accountKey, check, keyGen, retired } = value
  return [
    {
      server,
      accountKey,
      check: textOrNull(check) ?? '',
      keyGen: countOrNull(keyGen) ?? 0,
      retired: textsOf(retired),
    },
  ]
}

/** Nothing for what names no server that may get the token: it must not go to another one. */
export function readState(stored: unknown): SyncState | undefined {
  if (!isRecord(stored)) return undefined
  const serverUrl = stored.serverUrl ? checkServerUrl(stored.serverUrl) : null
  if (stored.serverUrl && !serverUrl) return undefined
  const { types } = freshState()
  const previous = stored.confirmPrev
  return {
    v: 1,
    serverUrl,
    email: textOrNull(stored.email),
    accountKey: textOrNull(stored.accountKey),
    accountCreatedAt: textOrNull(stored.accountCreatedAt),
    accountServer: textOrNull(stored.accountServer),
    forceFull: perCollection(stored.forceFull, isBoolean),
    deviceId: textOrNull(stored.deviceId),
    deviceName: textOrNull(stored.deviceName),
    types: { ...types, ...perCollection(stored.types, isBoolean) },
    paused: stored.paused === true,
    keyVersion: countOrNull(stored.keyVersion),
    keyGen: countOrNull(stored.keyGen),
    knownKeys: Array.isArray(stored.knownKeys) ? stored.knownKeys.flatMap(readKnownKeys) : [],
    cursors: perCollection(stored.cursors, isCount),
    joined: perCollection(stored.joined, isBoolean),
    lastSync: countOrNull(stored.lastSync),
    lastError: textOrNull(stored.lastError),
    dismissedOffers: textsOf(stored.dismissedOffers),
    reason: oneOf(stored.reason, ['expired', 'key-changed'] as const),
    passphraseMode: oneOf(stored.passphraseMode, ['create', 'unlock'] as const),
    confirmAccount: textOrNull(stored.confirmAccount),
    confirmPrev: isRecord(previous)
      ? {
          accountKey: textOrNull(previous.accountKey),
          email: textOrNull(previous.email),
          createdAt: textOrNull(previous.createdAt),
        }
      : null,
  }
}

/** For changes that are in force whether or not they can be written. A collection's turn saves with `files` itself. */
export async function saveState(sync: SyncContext): Promise<void> {
  try {
    await sync.files.saveState(sync.state)
  } catch (error) {
    console.warn('sync: cannot save state', messageOf(error))
  }
}

export async function saveRemote(sync: SyncContext): Promise<void> {
  try {
    await sync.files.saveRemote(sync.remote)
    sync.remoteDirty = false
  } catch (error) {
    console.warn('sync: cannot save remote data', messageOf(error))
  }
}

/**
 * The collections merge anew at their next turn, and delete nothing: what this computer remembers of them can't be
 * relied on.
 */
export async function orderJoin(sync: SyncContext, collections: readonly Collection[]): Promise<void> {
  for (const collection of collections) {
    // First, as a shadow that is missing orders the same: the program may end at any moment.
    await sync.files.removeShadow(collection)
    delete sync.state.joined[collection]
    delete sync.state.cursors[collection]
    delete sync.state.forceFull[collection]
  }
  await saveState(sync)
}

export async function loadShadow(sync: SyncContext, collection: Collection): Promise<StoredShadow> {
  const shadow = await sync.files.loadShadow(collection)
  if (shadow) return shadow
  // Without a shadow, all that is here would pass for the user's latest edits.
  if (sync.state.joined[collection] || sync.state.cursors[collection]) await orderJoin(sync, [collection])
  return { items: new Map(), unanswered: new Map(), store: null }
}

/** The collections take all that the server has, as the sync key has changed. */
export async function startFullResync(sync: SyncContext): Promise<void> {
  for (const collection of COLLECTIONS) {
    sync.state.forceFull[collection] = true
    delete sync.state.cursors[collection]
  }
  await saveState(sync)
}

/** Forgets the sign-in and all that was agreed on with one account, never the user's own data. The caller saves the state. */
export async function clearSyncData(sync: SyncContext): Promise<void> {
  const { state, secret, files } = sync
  Object.assign(secret, { token: null, syncKey: null })
  Object.assign(state, {
    keyGen: null,
    keyVersion: null,
    cursors: {},
    joined: {},
    forceFull: {},
    lastSync: null,
  })
  sync.remote = freshRemote()
  sync.remoteDirty = false
  await Promise.all([
    files.saveSecret(secret),
    ...COLLECTIONS.map(files.removeShadow),
    files.removeRemote(),
    files.removeOldRows(),
  ])
}
