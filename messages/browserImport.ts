import { fromWindow } from './define.ts'

/** A profile of another browser. Its folder stays with the main process: the window names a profile by its key. */
export interface FoundProfile {
  key: string
  name: string
  has: { bookmarks: boolean; history: boolean }
}

export interface FoundBrowser {
  id: string
  name: string
  /** At least one. */
  profiles: FoundProfile[]
}

export interface ImportSources {
  browsers: FoundBrowser[]
  /** Pages visited longer ago are not kept, so they are not imported either. */
  retentionDays: number
  /** Where the user's password vault is reached; absent when the program was given no address for it. */
  lockhavenUrl?: string
}

export type HistoryRange = '90d' | 'all'

export interface ImportOptions {
  browser: string
  profile: string
  bookmarks: boolean
  /** How far back; false for none. */
  history: HistoryRange | false
}

export interface ImportRunResult {
  browser: string
  profile: string
  /** Null when they were not asked for or could not be read; `unique` counts each address once. */
  bookmarks: { read: number; unique: number; added: number; existing: number } | null
  history: {
    read: number
    added: number
    existing: number
    skippedOld: number
    range: HistoryRange
  } | null
  errors: string[]
}

/** What was found out about a file of exported passwords, of which nothing else is kept. */
export interface PasswordsFile {
  fileName: string
  rows: number
  /** Which browsers write such files; null for a file without passwords. */
  format: string | null
}

export const browserImportMessages = {
  'import:detect': fromWindow<void, ImportSources>(),
  'import:run': fromWindow<ImportOptions, ImportRunResult>(),
  /** Lets the user choose the file, which the main process then remembers for this window; nothing after a cancel. */
  'import:csvPick': fromWindow<void, PasswordsFile | undefined>(),
  /** Deletes the window's chosen file for good. */
  'import:csvDelete': fromWindow<void, { fileName: string; alreadyGone: boolean }>(),
  'import:csvForget': fromWindow(),
}
