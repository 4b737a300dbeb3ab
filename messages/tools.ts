import { fromWindow } from './define.ts'

/** A sentence for the user. */
export interface Failure {
  error: string
}

export interface Size {
  width: number
  height: number
}

/** In pixels of the window, from the page's top left corner. */
export interface Area extends Size {
  x: number
  y: number
}

/** A picture that the main process holds for the window. Its size is that of the real one. */
export interface Capture extends Size {
  id: number
  /** A copy no larger than the window can show: a long message holds up every page. */
  dataUrl: string
  /** Empty unless the page was cut. */
  note: string
  /** It took a while, and the user has gone on typing. */
  isUnexpected?: boolean
}

export const KINDS = ['selection', 'link', 'image', 'page', 'url-console', 'screenshot'] as const
export type InboxKind = (typeof KINDS)[number]

/** The most of a text that a window hands in. */
export const MAX_SENT_TEXT = 20_000
export const PRIVATE_TAB = 'Private tabs cannot send page content to Claude Code.'

export type InboxRequest = { tabId: string } & (
  | { kind: 'selection'; data: { selectionText: string } }
  | { kind: 'link'; data: { linkURL: string; linkText: string } }
  | { kind: 'image'; data: { srcURL: string; alt: string } }
  | { kind: 'screenshot'; data: { id: number } }
  | { kind: 'page' | 'url-console' }
)

/** What a window learns of an item. */
export interface InboxRow {
  id: number
  kind: InboxKind
  url: string
  title: string
  time: number
  hasImage: boolean
}

export interface DevServer {
  port: number
  host: '127.0.0.1' | '[::1]'
  url: string
  /** 0 when no HTTP answer came. */
  status: number
  ms: number
  server?: string
  redirect?: string
  title?: string
  error?: string
}

export const MAX_EXTRA_PORTS = 20
export const isPort = (value: number): boolean => Number.isInteger(value) && value >= 1 && value <= 65535

export interface LanUrls {
  urls: string[]
  /** The network interface of each. */
  names?: string[]
  hint: string
  local: boolean
}

/** The global under which the page's Markdown is asked for, in a script world of its own. */
export const MARKDOWN_SCRIPT = 'corvellaMarkdown'

export interface PageMarkdown {
  markdown: string
  truncated: boolean
}

export const toolsMessages = {
  /** `room` is in pixels of the screen. */
  'tools:capture': fromWindow<{ tabId: string; mode: 'visible' | 'full'; room: Size }, Capture | Failure>(),
  'tools:crop': fromWindow<{ id: number; rect: Area; viewWidth: number }, Capture | Failure>(),
  'tools:copy-image': fromWindow<{ id: number }, { ok: true } | Failure>(),
  /** A capture, or a small PNG of the window's own making. */
  'tools:save-image': fromWindow<
    ({ id: number } | { dataUrl: string }) & { suggestedName: string },
    { path: string } | { canceled: true } | Failure
  >(),
  'tools:model-image': fromWindow<
    { tabId: string; id: number },
    { dataUrl: string; note: string } | Failure
  >(),
  'tools:drop-image': fromWindow<{ id: number }>(),
  'tools:inbox-add': fromWindow<InboxRequest, { ok: true; id: number; count: number } | Failure>(),
  'tools:inbox-list': fromWindow<void, InboxRow[]>(),
  'tools:inbox-remove': fromWindow<{ id: number }, { ok: boolean; count: number } | Failure>(),
  'tools:inbox-clear': fromWindow<void, { ok: true; count: 0 }>(),
  'tools:dev-servers': fromWindow<{ refresh: boolean }, DevServer[]>(),
  'tools:lan-urls': fromWindow<{ url: string }, LanUrls>(),
}

export interface ToolsNotices {
  'tools:inbox-changed': { count: number }
}
