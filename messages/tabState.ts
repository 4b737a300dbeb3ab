import { fromWindow } from './define.ts'

/** A colour taken from a page, with the text colour that can be read on it. */
export interface ColorRecord {
  /** As a style sheet writes it: "rgb(1,2,3)". */
  color: string
  textColor: 'black' | 'white'
  isLowContrast: boolean
}

export interface Favicon {
  url: string
  luminance: number
}

export interface TabRecord {
  /** Empty for a new tab. */
  url: string
  title: string
  id: string
  /** When the tab was made, or last became or ceased to be the selected one, in milliseconds since 1970. */
  lastActivity: number
  /** Absent until the first page. */
  secure?: boolean
  private: boolean
  readerable: boolean
  themeColor?: ColorRecord | null
  backgroundColor?: ColorRecord | null
  favicon?: Favicon | null
  scrollPosition: number
  selected: boolean
  muted: boolean
  /** The page shows a file instead of an HTML page. */
  isFileView: boolean
  pinned?: boolean

  // These describe the running page. They are not saved, and a tab out of the session file starts without them.
  loaded?: boolean
  hasAudio?: boolean
  /** A data address, or empty. */
  previewImage?: string
  hasWebContents?: boolean
}

export type SavedTab = Omit<TabRecord, 'loaded' | 'hasAudio' | 'previewImage' | 'hasWebContents'>

/** The tabs closed in a task, oldest first. */
export interface ClosedTabs {
  depth: number
  stack: SavedTab[]
}

export interface TaskFields {
  name: string | null
  /** While it is absent, the task collapses by age. */
  collapsed?: boolean
  id: string
  /** The window that shows the task. */
  selectedInWindow: string | null
}

/** A task with all that is known of it, for another window. */
export interface TaskCopy extends TaskFields {
  tabs: TabRecord[]
  tabHistory: ClosedTabs
}

/** A task as it is written to the session file. */
export interface SavedTask extends Omit<TaskFields, 'selectedInWindow'> {
  tabs: SavedTab[]
  tabHistory: ClosedTabs
}

/** What a new window starts from. */
export interface TabState {
  /** The number of the newest change that `tasks` contains. */
  revision: number
  tasks: TaskCopy[]
}

type Update<Fields> = {
  [Key in keyof Fields]-?: [key: Key, value: Exclude<Fields[Key], undefined>]
}[keyof Fields]

export type TabUpdate = Update<Omit<TabRecord, 'id'>>
export type TaskUpdate = Update<Omit<TaskFields, 'id'>>

/**
 * A new arrangement of a task's tabs. Its places are told by tabs and not by numbers, because the tabs may stand
 * differently by the time it arrives.
 */
export interface TabSplice {
  removed: string[]
  placed: TabRecord[]
  /** The tab that the placed ones follow; null at the front. */
  after: string | null
  /** Where to place them when that tab is gone. */
  start: number
}

/** One change of the task model, on its way to the other windows. */
export type SharedEvent =
  | [name: 'task-added', taskId: string, task: TaskCopy, index: number | null]
  | [name: 'task-updated', taskId: string, ...update: TaskUpdate]
  | [name: 'task-selected', taskId: string]
  | [name: 'task-destroyed', taskId: string]
  | [name: 'tab-added', tabId: string, tab: TabRecord, options: { atEnd?: boolean }, taskId: string]
  | [name: 'tab-updated', tabId: string, ...update: TabUpdate, taskId: string]
  | [name: 'tab-selected', tabId: string, taskId: string, lastActivity: number]
  | [name: 'tab-destroyed', tabId: string, taskId: string]
  | [name: 'closed-tabs-forgotten', since: number, addresses?: readonly string[]]
  | [name: 'tab-splice', taskId: string, splice: TabSplice]

/**
 * What one window changed in one go. The main process numbers the changes of all windows, and every window gets
 * every number in turn; the window that made the change gets it without the events.
 */
export interface SharedChange {
  revision: number
  sourceWindowId: string
  events: SharedEvent[]
}

export const tabStateMessages = {
  'tab-state-change': fromWindow<SharedEvent[]>(),
}

export interface TabStateNotices {
  /** Private tabs whose window has closed: nobody is to find them. */
  'end-private-tabs': string[]
  'tab-state-change-receive': SharedChange
}

export interface TabStateQuestions {
  'read-tab-state': { data: undefined; answer: TabState }
}
