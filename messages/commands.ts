import { fromWindow } from './define.ts'

/** What the window's menus ask of the main process. */
export const commandMessages = {
  toggleFocusMode: fromWindow(),
  /** Lets the user choose where a tab's page is saved; false after a cancel. */
  savePage: fromWindow<{ tabId: string; title: string }, boolean>(),

  // For work on the browser itself.
  reloadBrowser: fromWindow(),
  inspectBrowser: fromWindow(),
}
