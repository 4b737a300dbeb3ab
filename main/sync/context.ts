import type { NoticeData, ToWindow } from '../../messages/index.ts'
import type { Collection, SyncCounts } from '../../messages/sync.ts'
import type { SyncClient } from './client.ts'
import type { LocalBot } from './collections/pagebot.ts'
import type { Adapter, Clock, RemoteData, Shadow, StoreState, Unanswered } from './records.ts'

/** The sync keys of one account that this computer has used, by their key checks. */
export interface KnownKeys {
  server: string
  accountKey: string
  /** Of the latest key. */
  check: string
  keyGen: number
  /** Keys that were replaced. A server that brings one back may know it. */
  retired: string[]
}

/** `state.json`. It outlives a sign-out and holds no secret. */
export interface SyncState {
  v: 1
  /** Origin of the user's own server; null for the default one. */
  serverUrl: string | null
  /** In lower case, like all addresses here. */
  email: string | null
  /** SHA-256 of the address: tells a later sign-in whether the account is another one. */
  accountKey: string | null
  /** Tells an account that was made anew under the same address. */
  accountCreatedAt: string | null
  /** Origin of the server that has the account: token, cursors and shadows are for no other one. */
  accountServer: string | null
  /** The collection's next turn takes all that the server has, as the sync key has changed. */
  forceFull: Partial<Record<Collection, boolean>>
  /** Names this computer's record of open tabs. */
  deviceId: string | null
  deviceName: string | null
  types: Record<Collection, boolean>
  paused: boolean
  keyVersion: number | null
  keyGen: number | null
  /** Of the accounts that this profile has synced with, the latest last. */
  knownKeys: KnownKeys[]
  cursors: Partial<Record<Collection, number>>
  /** Without it a collection's next turn joins: it merges, and deletes nothing. */
  joined: Partial<Record<Collection, boolean>>
  lastSync: number | null
  lastError: string | null
  dismissedOffers: string[]
  reason: 'expired' | 'key-changed' | null
  passphraseMode: 'create' | 'unlock' | null
  /** The account that this profile synced with before, while the user has to agree to the new one. */
  confirmAccount: string | null
  /** That account, for a sign-out in place of an agreement. */
  confirmPrev: { accountKey: string | null; email: string | null; createdAt: string | null } | null
}

/** `secret.bin`, encrypted. */
interface SyncSecret {
  /** The device's, for the server. */
  token: string | null
  /** In base64. */
  syncKey: string | null
}

export interface StoredShadow {
  items: Shadow
  unanswered: Unanswered
  /** The local store as it was when the shadow was written; null for a collection without one. */
  store: StoreState | null
}

type RowIds = Partial<Record<Collection, string[]>>

/** What a change of the sync key leaves on the server: the rows of one of the two keys have to go. */
export interface OldRows {
  /** The new key's. Whether the server has taken that key may be unknown. */
  keyCheck: string
  ofOldKey: RowIds
  ofNewKey: RowIds
}

/** The files of one profile's sync. Writing fails when it can't; reading gives nothing for a file that is no good. */
export interface SyncFiles {
  loadState(): Promise<SyncState | undefined>
  saveState(state: SyncState): Promise<void>
  loadSecret(): Promise<SyncSecret | undefined>
  /** Removes the file when there is nothing to keep. */
  saveSecret(secret: SyncSecret): Promise<void>
  loadRemote(): Promise<RemoteData | undefined>
  saveRemote(remote: RemoteData): Promise<void>
  removeRemote(): Promise<void>
  loadOldRows(): Promise<OldRows | undefined>
  saveOldRows(rows: OldRows): Promise<void>
  removeOldRows(): Promise<void>
  loadShadow(collection: Collection): Promise<StoredShadow | undefined>
  saveShadow(collection: Collection, shadow: StoredShadow): Promise<void>
  removeShadow(collection: Collection): Promise<void>
}

/** What sync knows of the profile that it works for. */
export interface SyncProfile {
  isGuest: boolean
  /** Only there the reply bot's setup may travel. */
  isMain: boolean
  /** The profile's, for the name of the device. */
  name(): Promise<string | null>
  isPagebotAvailable(): boolean
  /** What the summary of another computer's bot setup is compared with. */
  localBot(): Promise<LocalBot>
  /** Ids of the extensions that came from the Web Store. */
  installedStoreIds(): Promise<ReadonlySet<string>>
}

export interface Runtime {
  /** The files have been read. */
  ready: boolean
  canEncrypt: boolean
  syncing: boolean
  failed: boolean
  /** In a row. */
  failures: number
  nextRetryAt: number | null
  /** HTTP status of the last failure; null when there was no answer. */
  lastErrorStatus: number | null
  /** Of the run in progress. */
  abort: AbortController | null
  /** A request has stopped the run: no failure. */
  userAborted: boolean
  rebuildClient: boolean
  counts: SyncCounts
}

/** What the modules of one engine share. */
export interface SyncContext {
  readonly clock: Clock
  readonly files: SyncFiles
  readonly profile: SyncProfile
  readonly adapters: Readonly<Record<Collection, Adapter>>
  readonly runtime: Runtime
  state: SyncState
  secret: SyncSecret
  remote: RemoteData
  /** `remote` has to be written. */
  remoteDirty: boolean
  /** A waiting bot setup that a newer one of this computer has replaced, and the hash of the newer one. */
  pagebotClearedByPush: { m: number; hash: string } | null
  /** In force while the user has set no other one. */
  readonly defaultServerUrl: string
  /** Installed store extensions, as last asked for. */
  installedCache: ReadonlySet<string>
  /** Replaced only between runs. */
  client: SyncClient

  /** For a sign-in, on the server that is set. */
  createClient(account?: { token: string | null; email: string | null }): SyncClient
  /** Gives a notice to every browser window. */
  tell<Name extends keyof ToWindow>(name: Name, ...data: NoticeData<Name>): void
  /** Tells the windows the status, soon. */
  emitStatus(): void
  /** Ends after a run that began after the call, or at once while sync cannot run. Never fails. */
  requestRun(): Promise<void>
  /** Takes back the retry that waits. */
  cancelRetry(): void
  /** Runs one after the other all that changes the account or the keys, runs included. */
  exclusive<Result>(work: () => Promise<Result>): Promise<Result>
}
