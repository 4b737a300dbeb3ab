/** What the layer's scripts inside an extension and the main process say to each other. */

export const BINDING = 'corvellaToHost'
export const RECEIVER = 'corvellaFromHost'
/** The member of a copy's manifest that holds the manifest as its author wrote it. */
export const ORIGINAL_MANIFEST = 'corvella_original'

export const NO_RECEIVER = 'Could not establish connection. Receiving end does not exist.'

/** A `webRequest` listener. The host decides which of them hear a request. */
export interface RequestListener {
  id: number
  filter: unknown
  extra: unknown
}

export type FromExtension =
  /** `frameName` is the name of the window's frame that shows the page. */
  | { type: 'hello'; url: string; frameName?: string; isTop: boolean }
  /** The first pass of the script is over: its listeners are known. */
  | { type: 'started' }
  | { type: 'listen'; name: string; listeners?: RequestListener[] }
  /** Without an id no answer is wanted. */
  | { type: 'call'; id?: number; name: string; args: unknown[] }
  | { type: 'reply'; id: number; result?: unknown }

export type ToExtension =
  | { type: 'answer'; id: number; result?: unknown; error?: string }
  /** With an id the reply is waited for. */
  | { type: 'event'; id?: number; name: string; args: unknown[] }

/** What became of a message in one context; nothing where nobody listens. */
export type MessageOutcome = { answer: unknown } | { error: string } | { isSilent: true } | undefined

export type RunAt = 'document_start' | 'document_end' | 'document_idle'

/** Where and when one of an extension's content scripts runs. */
export interface ScriptRule {
  matches: string[]
  /** Further patterns, of which one must match as well. */
  onlyOn?: string[]
  excludeMatches: string[]
  includeGlobs: string[]
  excludeGlobs: string[]
  allFrames: boolean
  /** Also in frames without an address of their own, judged by their maker's. */
  inBlankFrames: boolean
  runAt: RunAt
}

export interface LocaleMessage {
  message: string
  placeholders?: Record<string, { content?: string }>
}

/** What a content script's world starts from. */
export interface WorldStart {
  id: string
  manifest: Record<string, unknown>
  language: string
  /** By their names in lower case. As text, as few documents ever look one up. */
  messages: string
  /** Whether sites may show pages of the extension. */
  hasFramedPages: boolean
  scripts: (ScriptRule & { css: string; js: string })[]
}

/** What the host can do in a world, beside talking to it. */
export interface WorldReceiver {
  receive(messages: ToExtension[]): void
  connect(): void
  reach(stage: RunAt): Promise<void>
  run(code: string): Promise<unknown>
  addStyle(css: string, isUsers?: boolean): void
  removeStyle(css: string): void
  readonly document: Document
}

export const idFromUrl = (url: string): string | null =>
  /^chrome-extension:\/\/([a-p]{32})(?:\/|$)/.exec(url)?.[1] ?? null

export const baseOf = (id: string): string => `chrome-extension://${id}/`
