import type { AppWindowStart } from '../appWindow.ts'
import type { Json } from '../define.ts'
import type { CurrentProfile } from '../profiles.ts'
import type { SyncStatus } from '../sync.ts'
import type { StartSession } from './session.ts'
import type { SignInWindowStart } from './signInWindow.ts'

/**
 * Everything an interface page needs before its first module starts. The main process puts it into the page, so
 * that the boot is one uninterrupted run of plain reads.
 */
export interface StartRecord {
  /** `--window-id=2` is `{ 'window-id': '2' }`; a flag without a value is an empty text. */
  readonly args: Readonly<Record<string, string>>
  readonly settings: Readonly<Record<string, Json>>
  /** The interface language, such as "en-US". */
  readonly language: string
  /** The texts of that language, by id. The window has the English ones itself. */
  readonly translations?: Readonly<Record<string, string | { readonly unsafeHTML: string | null } | null>>
  readonly platform: 'mac' | 'windows' | 'linux'
  readonly isFocusMode: boolean
  readonly isMaximized?: boolean
  /** The main process prints what the window swallows. */
  readonly hasDebugLog?: boolean
  /** Host names of this computer's hosts file, in lower case. */
  readonly knownHosts: readonly string[]
  readonly session: StartSession
  /** What stood in the address bar when the window's page crashed. */
  readonly typedText?: string
  /** Its colour is part of the first paint. */
  readonly profile?: CurrentProfile
  /** Until the interface runs, which gives the window the name of its page. */
  readonly firstTitle?: string
  /** True once in a run of the program. */
  readonly mayPlayMusic?: boolean
  /** Absent where nobody syncs. */
  readonly sync?: SyncStatus
}

/** What the page of each kind of window starts from. */
export interface StartRecords {
  window: StartRecord
  signInWindow: SignInWindowStart
  appWindow: AppWindowStart
}
