import { fromWindow, type Outcome } from './define.ts'

export const CHANNELS = ['messenger', 'instagram', 'website', 'email'] as const
export type Channel = (typeof CHANNELS)[number]

export const BOT_ENGINES = ['claude_code', 'api', 'ollama'] as const
export type BotEngine = (typeof BOT_ENGINES)[number]

/** What a save keeps; the rest of a longer list or text is cut off. */
export const BOT_LIMITS = { bases: 50, groups: 50, websites: 20, notes: 200_000 }

export interface KnowledgeBase {
  id: string
  name: string
}

/** One business that the bot answers for. */
export interface BotGroup {
  id: string
  name: string
  business_name: string
  /** The ids of its knowledge bases. */
  kbs: string[]
  channels: Record<Channel, boolean>
  page_id: string
  websites: { name: string; url: string }[]
  /** The Gmail search that picks the mails to answer. */
  gmail: { query: string }
}

/** The part of the bot's configuration that people set here, named as in its file. */
export interface BotSetup {
  engine: BotEngine
  model: string
  ollama_model: string
  /** Replies are written, but not sent. */
  dry_run: boolean
  autostart: boolean
  knowledge_bases: KnowledgeBase[]
  groups: BotGroup[]
}

export interface PageBotSavePayload {
  /** What is absent or no good keeps its stored value. */
  config?: Partial<BotSetup>
  /** By knowledge base. */
  kbNotes?: Record<string, string>
  /** By group; a token that is not given stays. */
  pageTokens?: Record<string, string>
  /** By the website's address. */
  siteTokens?: Record<string, string>
}

/** `chars`: how much of the source the bot takes; absent while it has not read it. */
export interface KnowledgeSources {
  files: { name: string; chars?: number }[]
  urls: { url: string; chars?: number }[]
  total_chars?: number
  max_chars?: number
}

export interface Knowledge extends KnowledgeSources {
  /** Absent when the file is there and can't be read. */
  notes?: string
}

export interface BuildResult {
  source: string
  ok: boolean
  /** Only the first part of a very long source is used. */
  truncated: boolean
  error: string
}

export interface BotLock {
  pid: number
  started: string
  /** "live" sends the replies. */
  mode: string
  started_by: string
}

export interface PausedChat {
  id: string
  /** In UTC. */
  until: string
  reason: string
  customer: string
  channel: string
  group: string
}

export interface BotEvent {
  at: string
  type: string
  channel: string
  customer: string
  needs_human: boolean
  customer_message: string
  reply: string
  error: string
}

export interface UsageDay {
  replies: number
  /** Tokens. */
  total: number
  cost_usd: number
}

export interface GroupUsage {
  name: string
  /** By local date, such as "2030-01-31". */
  days: Record<string, UsageDay>
}

export interface GmailState {
  /** The Google client file is there. */
  credentials: boolean
  /** The connected inbox of each group. */
  accounts: Record<string, string>
}

export interface BotStatus {
  available: true
  botDir: string
  config: BotSetup
  /** By knowledge base. */
  knowledge: Record<string, Knowledge>
  pageTokensSaved: string[]
  siteTokensSaved: string[]
  apiKeySaved: boolean
  gmail: GmailState
  claudeFound: boolean
  running: BotLock | null
  paused: PausedChat[]
  /** The newest first. */
  events: BotEvent[]
  /** By group. */
  usage: Record<string, GroupUsage>
  usdToPhp: number
  models: string[]
  /** Ids that still have a folder, a token or a sign-in of something deleted. */
  usedIds: { bases: string[]; groups: string[] }
  /** Files that could not be read, a sentence for each. */
  warnings: string[]
}

export interface BotReply {
  reply: string
  needs_human: boolean
  reason: string
  /** The message does not look like a customer's. */
  skip: boolean
}

export interface OllamaModel {
  name: string
  /** How many parameters, such as "8.3B". */
  size: string
  running: boolean
}

export interface OllamaModels {
  ok: boolean
  models?: OllamaModel[]
  error?: string
}

/** A failure, too, can tell the state that it has left. */
export type GmailOutcome<Fields = unknown> = Outcome<Fields> & { state?: GmailState }

export const pageBotMessages = {
  'pageBot:get': fromWindow<void, BotStatus | { available: false; mainOnly: boolean }>(),
  'pageBot:save': fromWindow<PageBotSavePayload, Outcome<{ restarted?: boolean; restartError?: string }>>(),
  /** Deletes a knowledge base with its files, at once. */
  'pageBot:deleteKb': fromWindow<string, Outcome>(),

  'pageBot:start': fromWindow<void, Outcome>(),
  'pageBot:stop': fromWindow<void, Outcome>(),
  /** Tests every channel; `text` holds the lines about the group with this name. */
  'pageBot:check': fromWindow<string, { ok: boolean; text?: string; error?: string }>(),
  'pageBot:test': fromWindow<
    { message: string; group: string; channel: string },
    Outcome<{ result: BotReply }>
  >(),
  'pageBot:ollamaModels': fromWindow<void, OllamaModels>(),
  /** `pending`: the running bot will do it on its next round. */
  'pageBot:resume': fromWindow<string | string[], Outcome<{ pending: boolean }>>(),
  'pageBot:openFolder': fromWindow<'logs' | 'bot', Outcome>(),

  /** Lets the user choose the Google client file. */
  'pageBot:gmailFile': fromWindow<void, GmailOutcome>(),
  'pageBot:gmailConnect': fromWindow<string, GmailOutcome<{ email: string }>>(),
  'pageBot:gmailDisconnect': fromWindow<string, GmailOutcome>(),

  /** Lets the user choose documents; `added` has the names under which they are kept. */
  'pageBot:addFiles': fromWindow<string, Outcome<{ added: string[] }>>(),
  'pageBot:removeFile': fromWindow<{ base: string; name: string }, Outcome>(),
  'pageBot:addUrl': fromWindow<{ base: string; url: string }, Outcome>(),
  'pageBot:removeUrl': fromWindow<{ base: string; url: string }, Outcome>(),
  'pageBot:buildKnowledge': fromWindow<string, Outcome<{ results: BuildResult[] }>>(),
}
