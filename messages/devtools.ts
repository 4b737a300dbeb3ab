import { fromWindow } from './define.ts'

export const TYPES = [
  'document',
  'stylesheet',
  'script',
  'image',
  'font',
  'xhr',
  'fetch',
  'media',
  'websocket',
  'other',
] as const
export type RequestType = (typeof TYPES)[number]

/** Entries kept for a tab. */
export const RING = 500

/** One request, or one hop of a redirected one. Its addresses hold no secrets. */
export interface NetworkEntry {
  id: number
  /** The number of the page load that it belongs to. */
  docId: number
  docUrl: string
  method: string
  url: string
  /** 0 without an answer. */
  status: number
  statusText: string
  type: RequestType
  mime: string
  startTime: number
  /** Null while it is open. */
  durationMs: number | null
  encodedBytes: number
  fromCache: boolean
  failed: boolean
  errorText: string
  blockedReason: string
  /** Without encryption, from a page with it. */
  mixed: boolean
  redirect?: true
}

export interface LogFilters {
  urlContains?: string
  type?: string
  minStatus?: number
  failedOnly?: boolean
}

export const PRIVATE_NOTICE = 'Private tabs are not captured.'

export interface LogAnswer {
  capturing: boolean
  enabled: boolean
  /** Such a tab has no log. */
  isPrivate: boolean
  /** Why the capture could not start. */
  stopped?: string
  since: number | null
  /** The capture began after the page had loaded. */
  late: boolean
  docId: number
  /** Requests for `data:` and `blob:` addresses. */
  skipped?: number
  entries: NetworkEntry[]
}

export interface NetworkUpdate {
  tabId: string
  reset: boolean
  entries: NetworkEntry[]
  docId: number
}

export type AuditStatus = 'pass' | 'warn' | 'fail'

export interface AuditItem {
  level: 'warn' | 'fail'
  message: string
  selector: string
  detail: string
}

export interface AuditSection {
  id: 'images' | 'names' | 'forms' | 'headings' | 'contrast' | 'meta' | 'console' | 'network' | 'mixed'
  title: string
  status: AuditStatus
  items: AuditItem[]
  /** Findings beyond those that are listed. */
  more: number
  note: string
}

export interface AuditReport {
  url: string
  title: string
  sections: AuditSection[]
  counts: Record<AuditStatus, number>
  time: number
}

/** The global under which a page is audited, in a script world of its own. */
export const DEV_PAGE_SCRIPT = 'corvellaDevtools'

export interface DevPageScript {
  audit(pageUrl: string): { title: string; sections: AuditSection[] }
  highlight(selector: string): void
  innerSize(): { innerWidth: number; innerHeight: number }
}

export const PRESETS = {
  phone: { label: 'Phone', width: 390, height: 844, deviceScaleFactor: 3, mobile: true },
  tablet: { label: 'Tablet', width: 820, height: 1180, deviceScaleFactor: 2, mobile: true },
  laptop: { label: 'Laptop', width: 1366, height: 768, deviceScaleFactor: 1, mobile: false },
} as const
export type PresetName = keyof typeof PRESETS

export const isPreset = (name: unknown): name is PresetName =>
  typeof name === 'string' && Object.hasOwn(PRESETS, name)

/** Of a custom size, in CSS pixels. */
export const SIDES = { min: 200, max: 4000 }
export const isSide = (length: number): boolean => length >= SIDES.min && length <= SIDES.max
export const BAD_SIZE = 'Width and height must be 200 to 4000.'

export interface Viewport {
  preset: PresetName | 'custom'
  width: number
  height: number
  deviceScaleFactor: number
  mobile: boolean
}

export interface ViewportRequest {
  preset: Viewport['preset'] | 'off'
  width?: number
  height?: number
}

export interface ViewportResult {
  ok: boolean
  text?: string
}

export const devtoolsMessages = {
  'devtools:get-log': fromWindow<{ tabId: string; filters: LogFilters }, LogAnswer>(),
  'devtools:clear-log': fromWindow<{ tabId: string }, boolean>(),
  'devtools:set-capture': fromWindow<boolean, boolean>(),
  'devtools:audit': fromWindow<{ tabId: string }, AuditReport | { error: string }>(),
  /** A window watches one tab's log, or none. */
  'devtools:subscribe': fromWindow<{ tabId: string | null }>(),
  'devtools:highlight': fromWindow<{ tabId: string; selector: string }>(),
  /** `scale` is how much smaller than the device the window shows the page. */
  'devtools:emulate': fromWindow<
    { tabId: string } & ((Viewport & { scale: number }) | { off: true }),
    { ok: true } | { error: string }
  >(),
  'devtools:viewport-of': fromWindow<{ tabId: string }, Viewport | null>(),
}

export interface DevtoolsNotices {
  'devtools:network-update': NetworkUpdate
  /** Another window shows this tab's preview from now on. */
  'devtools:viewport-taken': { tabId: string }
}

export interface DevtoolsQuestions {
  /** For the window's selected tab. */
  'devtools:viewport-request': { data: ViewportRequest; answer: ViewportResult }
}
