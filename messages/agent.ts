import type { ConnectionInfo } from './bridge.ts'
import { fromWindow, type Outcome } from './define.ts'

export const ENGINES = ['claude-code', 'api', 'other'] as const
export type AgentEngine = (typeof ENGINES)[number]

export const MAX_IMAGES = 3
/** Counted over the whole data address. */
export const MAX_IMAGE_LENGTH = 7 * 1024 * 1024
export const PNG_PREFIX = 'data:image/png;base64,'

export interface AgentTask {
  text: string
  /** PNG data addresses. */
  images?: string[]
}

export interface AgentError {
  /** One sentence for the user. */
  message: string
  title?: string
  /** The technical text behind it. */
  detail?: string
  /** Where it can be cured. */
  fix?: 'settings' | 'claude-setup'
  /** False when sending the task again can't help. */
  retry?: false
}

export type AgentEvent =
  | { kind: 'status'; running: boolean }
  /** The chosen engine is not ready. */
  | { kind: 'need-key' }
  | { kind: 'thinking-delta' | 'text-delta'; text: string }
  /** What the agent, or a connected app, is about to do. A click leads to the tab. */
  | { kind: 'action' | 'external-action'; label: string; tabId?: string | undefined }
  /** The next text starts a new piece. */
  | { kind: 'step-end' }
  | ({ kind: 'error' } & AgentError)
  | { kind: 'note'; message: string }
  /** For the selected tab, or for the pane beside it that the run keeps to. */
  | { kind: 'load-url'; url: string; tabId?: string }

export type Provider = 'ollama' | 'openai'
export type VisionChoice = 'auto' | 'on' | 'off'

export interface OtherPreset {
  id: string
  label: string
  provider: Provider
  baseUrl: string
}

/** The settings of the engine for Ollama and OpenAI-compatible servers. */
export interface OtherConfig {
  preset: string
  provider: Provider
  baseUrl: string
  model: string
  vision: VisionChoice
  numCtx: number
}

/** The settings form as it stands, saved or not. */
export interface OtherForm {
  preset?: string
  baseUrl?: string
  model?: string
  vision?: string
  numCtx?: string
  key?: string
}

/** Null where the server does not tell. */
export interface ModelEntry {
  id: string
  tools: boolean | null
  vision: boolean | null
}

/** Keys never travel to a window: it learns only whether one is saved. */
export interface AgentConfig extends ConnectionInfo {
  engine: AgentEngine
  hasKey: boolean
  claudeFound: boolean
  claudeModel: string
  claudeModels: { id: string; label: string }[]
  other: OtherConfig
  otherHasKey: boolean
  otherReady: boolean
  /** Its server is one that Private mode allows. */
  otherIsPrivate: boolean
  aiPrivate: boolean
  otherPresets: OtherPreset[]
}

/** Whether a key that was saved for one address may go to the other. */
export const isSameServer = (one: string, other: string): boolean =>
  URL.canParse(one) && URL.canParse(other) && new URL(one).origin === new URL(other).origin

export const agentMessages = {
  'agent:run': fromWindow<AgentTask>(),
  'agent:stop': fromWindow(),
  /** Stops the task and forgets the window's conversation. */
  'agent:reset': fromWindow(),
  'agent:getConfig': fromWindow<void, AgentConfig>(),
  'agent:setEngine': fromWindow<string, boolean>(),
  'agent:setClaudeModel': fromWindow<string, boolean>(),
  /** An empty text deletes the key. */
  'agent:setKey': fromWindow<string, Outcome>(),
  'agent:setPrivate': fromWindow<boolean, boolean>(),
  'agent:setOther': fromWindow<OtherForm, Outcome>(),
  'agent:listModels': fromWindow<OtherForm, Outcome<{ models: ModelEntry[] }>>(),
  'agent:testOther': fromWindow<OtherForm, Outcome<{ message: string }>>(),
}

export interface AgentNotices {
  'agent:event': AgentEvent
}

export interface ListedTab {
  id: string
  title: string
  url: string
  selected: boolean
  pinned: boolean
}

/** What the main process can have a window do with the tabs of the task that it shows. */
export interface UiActions {
  'list-tabs': { data: undefined; result: ListedTab[] }
  'switch-tab': { data: { id: string }; result: boolean }
  /** Without `inAnyTask` only a tab of the shown task. */
  'close-tab': { data: { id: string; inAnyTask?: boolean }; result: boolean }
  /** Without an address the address editor opens. Gives the tab's id. */
  'new-tab': { data: { url: string }; result: string }
  /** Gives the tab's id, when the main process has its page. */
  'open-tab': { data: { url: string; inBackground: boolean }; result: string }
  /** Of whichever task: the window switches to that. */
  'show-tab': { data: { id: string }; result: boolean }
}

export type UiRequest = {
  [Action in keyof UiActions]: { action: Action; data: UiActions[Action]['data'] }
}[keyof UiActions]

export interface AgentQuestions {
  /** Null when the window failed. */
  'agent:ui-request': { data: UiRequest; answer: UiActions[keyof UiActions]['result'] | null }
}

/** The most of a page's text that a model gets at a time, in characters. */
export const PAGE_TEXT_LIMIT = 12_000

export interface PageSnapshot {
  text: string
  truncated: boolean
  /** One line for each numbered element. */
  items: string[]
  scrollInfo: string
}

export type TypingFault = 'gone' | 'no-text' | 'no-focus' | 'refused'

/** Who reads a page: the window's task or one of the connected apps. */
export type PageReader = 'task' | `app ${string}`

/** The agent's script in a page. Elements go by their numbers of the reader's latest snapshot. */
export interface AgentPageScript {
  snapshot(reader: PageReader): PageSnapshot
  /** Scrolls the element to the middle, and gives its centre. */
  locate(reader: PageReader, id: number): { x: number; y: number; tag: string } | null
  /** Gives what kept the text out, if anything did. */
  typeText(reader: PageReader, id: number, text: string): TypingFault | null
  selectOption(reader: PageReader, id: number, option: string): string
  scroll(direction: 'up' | 'down'): void
}

/** Its name in the agent's world. */
export const AGENT_PAGE_SCRIPT = 'corvellaAgent'
