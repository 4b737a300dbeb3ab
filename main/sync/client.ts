import type { Collection, SyncDevice } from '../../messages/sync.ts'

/** An answer to a sign-in. */
export interface SignInAnswer {
  token: string
  account: { email: string | null; created_at: string | null }
  /** The account has a key record. */
  keys_set: boolean
}

/** The account's sync key, sealed with the user's passphrase. Bytes are in base64. */
export interface KeyRecord {
  kdf: string
  kdf_params: Record<string, unknown>
  salt: string
  wrapped_key: string
  key_check: string
  /** Goes up with each change of the record. */
  version: number
  /** Goes up with each new sync key. */
  key_gen: number
}

export interface PulledRecord {
  id: string
  /** Null for a deletion that a change of the sync key has left. */
  key: unknown
  /** Absent for a deletion. */
  value?: unknown
  deleted: boolean
  /** In ms. */
  modified: number
}

export interface PushedRecord {
  key: string
  value?: unknown
  deleted?: boolean
  modified: number
}

export interface PullResult {
  /** In the order of the server. */
  records: PulledRecord[]
  cursor: number
  /** Why the server could not go on from the cursor, so that this is all it has. */
  resetReason: 'purged' | 'ahead' | null
  /** Rows that are not authentic for this key. */
  skippedIds: string[]
}

/** The one way to the server. */
export interface SyncClient {
  token: string | null
  email: string | null
  accountCreatedAt: string | null
  /** The account has a key record. */
  keysSet: boolean
  /** Null while locked. */
  readonly syncKey: Buffer | null
  keyVersion: number
  readonly keyGen: number
  /** The time in the server's last answer, in ms. */
  readonly serverTime: number | null
  /** Ends every request. */
  abortSignal: AbortSignal | null
  timeoutMs: number | null

  login(email: string, password: string, deviceName: string): Promise<SignInAnswer>
  handoff(code: string, verifier: string): Promise<SignInAnswer>
  info(): Promise<{ brimvale_sso?: unknown }>
  logout(): Promise<void>
  devices(): Promise<SyncDevice[]>
  revokeDevice(id: number): Promise<void>
  deleteAccount(): Promise<void>

  getKeys(): Promise<KeyRecord>
  useStoredKey(syncKey: Buffer, version: number, keyGen: number): void

  itemId(collection: Collection, key: string): string
  push(collection: Collection, records: readonly PushedRecord[]): Promise<void>
  pull(collection: Collection, since?: number): Promise<PullResult>
}
