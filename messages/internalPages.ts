import { fromInternal, type Json } from './define.ts'
import type { SettingChange } from './settings.ts'
import type { TranslationRequest, TranslationResponse } from './translation.ts'
import type { DocumentPart } from './viewers.ts'

/** What one of the browser's own pages asks of the program, besides its settings. */
export const internalPageMessages = {
  /** Loads an address into the tab, in place of the page that asks. */
  loadAddress: fromInternal<string>(),
  showBrowserImport: fromInternal(),
  showClaudeCodeSetup: fromInternal(),
  showClearBrowsingData: fromInternal(),
  showCredentialList: fromInternal(),
  showExtensions: fromInternal(),
  showPageBotSettings: fromInternal(),
  showSiteSettings: fromInternal(),
  showUserscriptDirectory: fromInternal(),
}

/**
 * Such a page has no line of its own: it posts these to its own window, and the content script of its tab passes
 * them on.
 */
export type PostedRequest =
  | { message: 'getSettingsData' | Exclude<keyof typeof internalPageMessages, 'loadAddress'> }
  | { message: 'readDocument' | 'articleFound' | 'exitReaderView' }
  | { message: 'translationServiceStarted'; isReady: boolean }
  | ({ message: 'translation-response' } & TranslationResponse)
  | ({ message: 'setSetting' } & SettingChange)
  | { message: 'loadAddress' | 'downloadFile'; url: string }

export interface InternalPageNotices {
  /** All settings: the answer to `getSettingsData`, and sent anew after each change of any of them. */
  receiveSettingsData: Record<string, Json>
  /** The page's own change of this key has reached the main copy; lists sent before this may lack it. */
  settingSaved: string
}

/** How the notices reach the page, on the same way back. */
export type PostedNotice =
  | { message: 'receiveSettingsData'; settings: InternalPageNotices['receiveSettingsData'] }
  | { message: 'settingSaved'; key: string }
  | ({ message: 'documentPart' } & DocumentPart)
  | ({ message: 'translation-request' } & TranslationRequest)
