import { fromWindow } from './define.ts'

export const STATES = ['progressing', 'completed', 'cancelled', 'interrupted'] as const
export type DownloadState = (typeof STATES)[number]

/** What the bar is told at every change of a download. */
export interface DownloadInfo {
  id: string
  /** Empty until the user has chosen a place. */
  path: string
  name: string
  status: DownloadState
  /** In bytes; the total is 0 when the server named none. */
  size: { received: number; total: number }
  /** Why it failed, as a sentence. */
  error?: string
}

/** An entry of the download history. Windows name it by its id, never by its path. */
export interface DownloadEntry {
  id: string
  name: string
  url: string
  total: number
  received: number
  state: DownloadState
  startedAt: number
  /** 0 while it runs. */
  endedAt: number
  retry: boolean
  /** Whether the file of a completed download is still there. */
  exists: boolean | null
}

export type DownloadAnswer<Result = unknown> =
  ({ ok: true } & Result) | { ok: false; error: string; missing?: true }

/** A program opens only when its token comes back. */
export interface OpenQuestion {
  token: string
  ext: string
  name: string
}

export type OpenAnswer = DownloadAnswer | ({ ok: false; needsConfirm: true } & OpenQuestion)

export const downloadMessages = {
  'dl:list': fromWindow<void, DownloadAnswer<{ items: DownloadEntry[] }>>(),
  'dl:open': fromWindow<{ id: string; token?: string }, OpenAnswer>(),
  'dl:show': fromWindow<string, DownloadAnswer<{ folder?: true }>>(),
  'dl:retry': fromWindow<string, DownloadAnswer>(),
  'dl:cancel': fromWindow<string, DownloadAnswer>(),
  'dl:remove': fromWindow<string, DownloadAnswer>(),
  'dl:clear': fromWindow<void, DownloadAnswer<{ removed: number }>>(),
  /** Takes a time in milliseconds since 1970. */
  'dl:clearSince': fromWindow<number, DownloadAnswer<{ removed: number }>>(),
  cancelDownload: fromWindow<string>(),
  /** Sent ahead of a drag: the element whose `data-download` is this id then carries the file. */
  startFileDrag: fromWindow<string>(),
}

export interface DownloadNotices {
  'download-info': DownloadInfo
  /** A page has started more downloads than may wait for the user. */
  'downloads-blocked': undefined
  corvDownloadsChanged: undefined
  'set-file-view': { tabId: string; url: string; isFileView: boolean }
  openPDF: { tabId: string; url: string }
}
