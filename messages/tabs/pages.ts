import { fromContent, fromInternal, fromWindow } from '../define.ts'
import type { MessageBoxOptions } from '../windows/windows.ts'
import type { PageEvents, RELAYED_EVENTS } from './pageEvents.ts'

/** Where the normal tabs keep their cookies and storage. A private tab has a partition of its own. */
export const TAB_PARTITION = 'persist:webcontent'

/** A place in the window's content, in whole pixels from its top left corner. */
export interface ViewBounds {
  x: number
  y: number
  width: number
  height: number
}

export interface HistoryEntry {
  url: string
  title: string
  /** A page has added it by itself: Back and Forward go past it. */
  isPassed?: true
}

export interface NavigationHistory {
  activeIndex: number
  entries: HistoryEntry[]
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'selectAll'

export interface FindOptions {
  /** Goes on to the next match, or to the one before. */
  forward?: boolean
  findNext?: boolean
  /** Marks and counts the matches, and leaves the user's place in the page alone. */
  marksOnly?: boolean
}

/** What a window may ask of a tab's page, by the name of the page's member. */
export interface PageMembers {
  copyImageAt(x: number, y: number): void
  downloadURL(url: string, staysOnHost?: boolean): void
  edit(command: EditCommand): void
  executeJavaScript(code: string, hasUserGesture?: boolean): unknown
  findInPage(text: string, options?: FindOptions): void
  focus(): void
  goToOffset(offset: number): void
  inspectElement(x: number, y: number): void
  isDevToolsOpened(): boolean
  isFocused(): boolean
  isLoading(): boolean
  print(): void
  reload(): void
  reloadIgnoringCache(): void
  replaceMisspelling(word: string): void
  /** Writes what was typed ahead into the page after all: no field has opened for it. */
  returnTypedAhead(): void
  send(name: string, data?: unknown): void
  sendToFrame(frameId: number, name: string, data?: unknown): void
  setAudioMuted(isMuted: boolean): void
  /** Answered when the page's menu may take the keyboard. To be told once more when it has closed or does not come. */
  setMenuOpen(isOpen: boolean): void
  showInstead(url: string): void
  /** Ends the load of an address that is to take the page's place. */
  stay(): void
  stop(): void
  stopFindInPage(action: 'clearSelection' | 'keepSelection' | 'activateSelection'): void
  toggleDevTools(): void
  /** Sets the factor when one is given; the answer is the one before. */
  zoomFactor(factor?: number): number
}

/** The relay checks names against this list, whatever a window sends. */
export const PAGE_MEMBERS: Record<keyof PageMembers, true> = {
  copyImageAt: true,
  downloadURL: true,
  edit: true,
  executeJavaScript: true,
  findInPage: true,
  focus: true,
  goToOffset: true,
  inspectElement: true,
  isDevToolsOpened: true,
  isFocused: true,
  isLoading: true,
  print: true,
  reload: true,
  reloadIgnoringCache: true,
  replaceMisspelling: true,
  returnTypedAhead: true,
  send: true,
  sendToFrame: true,
  setAudioMuted: true,
  setMenuOpen: true,
  showInstead: true,
  stay: true,
  stop: true,
  stopFindInPage: true,
  toggleDevTools: true,
  zoomFactor: true,
}

export interface CreateView {
  /** The tab's id. */
  id: string
  /** A pop-up that waits for a tab. */
  existingViewId?: string
  partition: string
  bounds: ViewBounds
  /** What to load; nothing for an empty tab and for a pop-up. */
  url?: string
  isGuess?: boolean
  /** How far down the user was in it. */
  scrollPosition?: number
}

export const pageMessages = {
  createView: fromWindow<CreateView>(),
  destroyView: fromWindow<string>(),
  /** As the last, for a tab that the user closes. A page with unsaved work stays: gives what they are to be asked first. */
  closeView: fromWindow<string, MessageBoxOptions | undefined>(),
  /** Before the user closes several tabs at once, which may have unsaved work. */
  mayCloseTabs: fromWindow<string[], boolean>(),
  /** Comes also while an overlay keeps the tab's page from being shown. */
  tabSelected: fromWindow<string>(),
  'tabs:closed': fromWindow<string[]>(),
  /** Gives a new tab, before it has a page, what another one can go back to. */
  'tabs:copy-history': fromWindow<{ from: string; to: string }>(),
  /** Tells all tabs that are open or can be reopened: what others could go back to is forgotten. */
  'tabs:keep-histories': fromWindow<string[]>(),
  /** The user has deleted the visits since a time, or those to one page. */
  'tabs:forget-histories': fromWindow<{ since: number; url?: string }>(),
  /** `focusAsked` as in `focusView`, if the page is to have the keyboard too. */
  setView: fromWindow<{ id: string; bounds: ViewBounds; focusAsked?: number }>(),
  setBounds: fromWindow<{ id: string; bounds: ViewBounds }>(),
  /** `asked` in ms since 1970: what of the interface has taken the keyboard after that keeps it. */
  focusView: fromWindow<{ id: string; asked: number }>(),
  hideCurrentView: fromWindow<{ takesKeyboard: boolean }>(),
  /** With `isGuess` the site may speak only HTTP, and is asked so if HTTPS fails. */
  loadURLInView: fromWindow<{ id: string; url: string; isGuess: boolean }>(),
  callViewMethod: fromWindow<{ id: string; method: keyof PageMembers; args: unknown[] }, unknown>(),
  /** Before another window shows the tab, whose page is loaded anew for it. False when the user keeps unsaved work there. */
  mayMoveTab: fromWindow<string, boolean>(),
  /** The same for tabs that are about to come to the window with this id. */
  mayMoveTabsTo: fromWindow<{ ids: string[]; windowId: string }, boolean>(),
  getNavigationHistory: fromWindow<string, NavigationHistory | null>(),
  /** Answers a PNG data address; nothing when the page could not be drawn. */
  getCapture: fromWindow<{ id: string; width: number; height: number }, string | undefined>(),
  saveViewCapture: fromWindow<{ id: string }>(),
}

export interface WheelRecord {
  deltaX: number
  deltaY: number
  metaKey: boolean
  ctrlKey: boolean
  defaultPrevented: boolean
  /** In the frame's own view. */
  clientX: number
  clientY: number
  isInFrame: boolean
}

/** What the scripts in tab pages tell the window that shows the page. */
export const contentMessages = {
  'wheel-event': fromContent<WheelRecord>(),
  'scroll-position-change': fromContent<number>(),
  'close-window': fromContent(),
  downloadFile: fromInternal<string>(),
}

export interface ViewEventMap extends Pick<PageEvents, (typeof RELAYED_EVENTS)[number]> {
  /** A page opened a window, by a link or by a script; it waits for a tab. */
  'did-create-popup': [popupId: string, url: string, isForeground: boolean]
}

export interface PageNotices {
  /** The user has deleted visits, in whichever window: all that were under way, or those to one page. */
  visitsForgotten: { url?: string }
  /** The tab has stayed empty, and the user may want to enter the next address. */
  awaitAddress: string
  /** Its page is about to ask the user something that they have brought about from elsewhere. */
  showAskingTab: string
  'view-event': {
    tabId: string
    event: keyof ViewEventMap
    args: unknown[]
  }
  'view-ipc': {
    id: string
    name: string
    data: unknown
    frameId: number
    frameURL: string
  }
}
