import { fromWindow } from './define.ts'

/** A userscript as the windows know it; its text stays in the main process. */
export interface UserscriptInfo {
  /** Its name in the folder, by which a window asks for it. */
  file: string
  name: string
  /** The values of each key of its header, in the order of the file. */
  options: Partial<Record<string, string[]>>
}

export const userscriptMessages = {
  getUserscripts: fromWindow<void, UserscriptInfo[]>(),
  /** With `mustMatch` only if its patterns name the page that the tab shows by then. */
  runUserscript: fromWindow<{ tabId: string; file: string; mustMatch: boolean }>(),
}

export interface UserscriptNotices {
  userscriptsChanged: UserscriptInfo[]
}
