/**
 * The browser's named actions with their key combinations, for the windows, the main process and the Settings page.
 *
 * A combination names its parts in lower case, the key last: "shift+mod+t". "mod" is Command on macOS and Control
 * elsewhere; "ctrl" is Control everywhere; "option" and "alt" are the same key; "super" is the Windows or Command key.
 */

export type Combinations = string | readonly string[]

const table = {
  quitZuli: 'mod+q',
  addTab: 'mod+t',
  addPrivateTab: 'shift+mod+p',
  duplicateTab: 'shift+mod+d',
  addTask: 'mod+n',
  addWindow: 'shift+mod+n',
  toggleTasks: 'shift+mod+e',
  goBack: 'mod+left',
  goForward: 'mod+right',
  enterEditMode: ['mod+l', 'mod+k'],
  runShortcut: 'mod+e',
  completeSearchbar: 'mod+enter',
  copyPageURL: 'shift+mod+c',
  closeTab: 'mod+w',
  restoreTab: 'shift+mod+t',
  gotoFirstTab: 'shift+mod+9',
  gotoLastTab: 'mod+9',
  addToFavorites: 'mod+d',
  showBookmarks: 'shift+mod+b',
  toggleReaderView: 'shift+mod+r',
  switchToNextTab: ['option+mod+right', 'ctrl+tab', 'shift+mod+pagedown', 'shift+mod+]'],
  switchToPreviousTab: ['option+mod+left', 'shift+ctrl+tab', 'shift+mod+pageup', 'shift+mod+['],
  moveTabLeft: 'option+mod+shift+left',
  moveTabRight: 'option+mod+shift+right',
  switchToNextTask: 'mod+]',
  switchToPreviousTask: 'mod+[',
  closeAllTabs: 'option+mod+shift+n',
  closeWindow: 'shift+mod+w',
  reload: ['mod+r', 'f5'],
  reloadIgnoringCache: 'mod+f5',
  showMenu: 'ctrl+m',
  followLink: 'mod+enter',
  fillPassword: 'mod+\\',
  toggleTabAudio: 'shift+mod+m',
  toggleSplitView: 'shift+mod+g',
  showHistory: 'shift+mod+h',
  takeScreenshot: 'shift+mod+s',
  openToolsPanel: 'shift+mod+y',
  toggleAgent: 'shift+mod+a',
  toggleDevPanel: 'shift+mod+u',
  toggleResponsive: 'shift+mod+l',
  showPasswords: 'shift+mod+k',
  openProfileMenu: 'shift+mod+o',
  openExtensions: 'shift+mod+x',
  showTabSearch: 'shift+mod+f',
  viewPageSource: 'mod+u',
  clearBrowsingData: 'shift+mod+delete',
  openTaskManager: 'shift+esc',
  showDownloads: 'mod+j',
} as const satisfies Record<string, Combinations>

export type Action = keyof typeof table
export type KeyMap = Readonly<Record<Action, Combinations>>

/** In the order of the Settings page. */
export const defaultKeyMap: KeyMap = table

const fixed = {
  historyBack: 'alt+left',
  historyForward: 'alt+right',
  saveCurrentPage: 'mod+s',
  print: 'mod+p',
  findInPage: 'mod+f',
  zoomIn: ['mod+plus', 'shift+mod+plus', 'mod+='],
  zoomOut: 'mod+-',
  zoomReset: 'mod+0',
  openSettings: 'mod+,',
  toggleFullScreen: 'f11',
  inspectPage: ['shift+ctrl+i', 'option+mod+i', 'f12'],
} as const satisfies Record<string, Combinations>

export type FixedAction = keyof typeof fixed

/** What every browser has on the same keys; the user can't change them. */
export const fixedKeyMap: Readonly<Record<FixedAction, Combinations>> = fixed

/** After these the user types on at once, for the field that they open. */
export const OPENS_FIELD: ReadonlySet<string> = new Set<Action | FixedAction>([
  'addTab',
  'addPrivateTab',
  'addTask',
  'addWindow',
  'enterEditMode',
  'runShortcut',
  'findInPage',
  'showTabSearch',
  'addToFavorites',
  'showBookmarks',
  'showHistory',
  'showPasswords',
  'showDownloads',
  'openExtensions',
  'toggleAgent',
])

const RESERVED: readonly Action[] = [
  'addTab',
  'addPrivateTab',
  'closeTab',
  'restoreTab',
  'addTask',
  'addWindow',
  'closeWindow',
  'switchToNextTab',
  'switchToPreviousTab',
  'quitZuli',
]

/** With Enter and Escape a page's fields and dialogs act as well. */
const UNYIELDING: ReadonlySet<string> = new Set<Action | FixedAction>([
  ...RESERVED,
  'completeSearchbar',
  'followLink',
  'openTaskManager',
  'inspectPage',
])

/**
 * Whether a page may take the action's keys for itself, as an editor or a terminal does with many: a reload would cost the
 * user what they have written there, and what opens would take their typing. Reserved keys never get to the page.
 */
export const yieldsToPage = (action: string): boolean => !UNYIELDING.has(action)

/** The engine's own, which would close the whole window, or show how the window itself is built. */
const KEPT_FROM_ENGINE = ['ctrl+f4', ...fixed.inspectPage]

/** What works whatever a page does. Of the address bar's keys only the first: many sites have a use for "mod+k". */
export const reservedCombinations = (keyMap: KeyMap): string[] => [
  ...RESERVED.flatMap(action => keyMap[action]),
  ...[keyMap.enterEditMode].flat().slice(0, 1),
  ...KEPT_FROM_ENGINE,
]

const isCombinations = (value: unknown): value is Combinations =>
  Array.isArray(value)
    ? value.every(each => typeof each === 'string')
    : typeof value === 'string' && value !== ''

/** The map with the user's own combinations, as the `keyMap` setting stores them, in place of the defaults. */
export function userKeyMap(overrides: unknown): KeyMap {
  const own = new Map(Object.entries(overrides ?? {}))
  const entries = Object.entries(defaultKeyMap).map(([action, combinations]) => {
    const override = own.get(action)
    return [action, isCombinations(override) ? override : combinations]
  })
  return Object.fromEntries(entries)
}
