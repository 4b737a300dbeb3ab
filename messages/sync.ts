import { fromWindow, type Outcome } from './define.ts'
import type { KnowledgeBase } from './pageBot.ts'

/** Nobody can own it: until the user enters the address of a server, there is none. */
export const DEFAULT_SYNC_SERVER = 'https://sync.corvella.invalid'

/** Every kind of data that travels, in the order in which people see it. */
export const COLLECTIONS = [
  'history',
  'bookmarks',
  'tabs',
  'settings',
  'profile',
  'shortcuts',
  'extensions',
  'pagebot',
] as const
export type Collection = (typeof COLLECTIONS)[number]

export type SyncPhase =
  | 'unavailable'
  | 'signed-out'
  | 'confirm-account'
  | 'needs-passphrase'
  | 'syncing'
  | 'paused'
  | 'error'
  | 'idle'

export interface SyncCounts {
  pushed: number
  pulled: number
  skipped: number
  tooLarge: number
}

/** What is shown of a bot setup from another computer before the user takes it over. */
export interface PagebotSummary {
  groups: { name: string; channels: string[]; websites: number; pageId: boolean }[]
  kbs: number
  engine: string | null
  model: string | null
  notesIncluded: number
  notesOmitted: number
  /** Groups and websites whose tokens on this computer would be left without them. */
  tokensLost: string[]
  botRunning: boolean
}

/** Everything that a window shows of sync. Times are in ms since 1970. */
export interface SyncStatus {
  state: SyncPhase
  reason: 'guest' | 'no-secure-storage' | 'expired' | 'key-changed' | null
  passphraseMode: 'create' | 'unlock' | null
  /** The account that this profile synced with before. */
  previousEmail: string | null
  syncing: boolean
  /** A run that has begun goes on to its end. */
  paused: boolean
  email: string | null
  deviceName: string
  deviceId: string | null
  serverUrl: string
  serverUrlIsDefault: boolean
  defaultServerUrl: string
  serverUrlLocked: boolean
  types: Record<Collection, boolean>
  pagebotAllowed: boolean
  lastSync: number | null
  lastError: string | null
  nextRetryAt: number | null
  counts: SyncCounts
  offers: number
  remoteTabDevices: number
  pagebotPending: { m: number; summary: PagebotSummary | null } | null
}

/** The open tasks of one window's computer. */
export interface TabsSnapshot {
  tasks: { name: string | null; tabs: { url: string; title: string }[] }[]
}

export interface RemoteTabs extends TabsSnapshot {
  deviceId: string
  deviceName: string
  updated: number
}

export interface SyncDevice {
  id: number
  name: string
  created_at: string | null
  last_seen_at: string | number | null
  /** The one that asks. */
  current: boolean
}

export interface PagebotGroup {
  id: string
  name: string
  business_name: string
  kbs: string[]
  channels: { messenger: boolean; instagram: boolean; website: boolean; email: boolean }
  page_id: string
  websites: { name: string; url: string }[]
  gmail: { query: string }
}

/** The bot's setup as it travels: never with a token or a key. */
export interface PagebotSetup {
  config: {
    engine: string | null
    model: string | null
    ollama_model: string | null
    knowledge_bases: KnowledgeBase[]
    groups: PagebotGroup[]
  }
  /** By knowledge base. */
  kbNotes: Record<string, string>
  /** Knowledge bases whose notes are too long to travel. */
  notesOmitted: string[]
}

export interface PagebotPending {
  m: number
  summary: PagebotSummary
  payload: Pick<PagebotSetup, 'config' | 'kbNotes'>
}

/** An answer with the status after the request. `code` names what the panel reacts to, of a success too. */
export type SyncAnswer = (
  | { ok: true; code?: string; previousEmail?: string | null }
  | { ok: false; code?: string; error: string }
) & { status: SyncStatus }

export const syncMessages = {
  'sync:getStatus': fromWindow<void, SyncStatus>(),
  /** `password` is the mailbox's. */
  'sync:signIn': fromWindow<{ email: string; password: string; deviceName?: string }, SyncAnswer>(),
  'sync:signInBrimvale': fromWindow<{ deviceName?: string }, SyncAnswer>(),
  'sync:confirmAccount': fromWindow<{ merge: boolean }, SyncAnswer>(),
  'sync:setupPassphrase': fromWindow<{ passphrase: string }, SyncAnswer>(),
  'sync:unlock': fromWindow<{ passphrase: string }, SyncAnswer>(),
  'sync:changePassphrase': fromWindow<{ current: string; next: string; rotate: boolean }, SyncAnswer>(),
  'sync:signOut': fromWindow<void, SyncAnswer>(),
  /** `confirm` is the account's address as the user typed it. */
  'sync:deleteServerData': fromWindow<{ confirm: string }, SyncAnswer>(),
  'sync:revokeDevice': fromWindow<{ id: number }, SyncAnswer>(),
  'sync:devices': fromWindow<void, Outcome<{ devices: SyncDevice[] }>>(),
  'sync:resolvePagebot': fromWindow<{ action: 'applied' | 'dismissed'; m: number }, SyncAnswer>(),
  'sync:setTypes': fromWindow<{ types: Partial<Record<Collection, boolean>> }, SyncAnswer>(),
  /** Answers after a run that began after the request. */
  'sync:syncNow': fromWindow<void, SyncAnswer>(),
  'sync:pause': fromWindow<{ paused: boolean }, SyncAnswer>(),
  /** Empty for the default server. */
  'sync:setServerUrl': fromWindow<{ url: string }, SyncAnswer>(),
  'sync:getRemoteTabs': fromWindow<void, { devices: RemoteTabs[]; error?: string }>(),
  'sync:getOffers': fromWindow<void, { offers: { id: string; name: string }[]; error?: string }>(),
  'sync:dismissOffer': fromWindow<{ id: string }, Outcome>(),
  'sync:getPagebotPending': fromWindow<void, { pending: PagebotPending | null }>(),

  'sync:localChanged': fromWindow<{ collection: 'tabs' }>(),
  'sync:windowFocus': fromWindow(),
}

export interface SyncNotices {
  'sync:status': SyncStatus
  'sync:remoteTabsChanged': undefined
  'sync:offersChanged': undefined
  /** A bot setup from another computer waits for the user. */
  'sync:pagebotPending': { m: number; summary: PagebotSummary }
}

export interface SyncQuestions {
  /** The open tabs that other computers may see. */
  'sync:tabs': { data: undefined; answer: TabsSnapshot }
}
