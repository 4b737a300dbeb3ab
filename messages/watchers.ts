import { fromContent, fromWindow, type Outcome } from './define.ts'
import type { Skill } from './skills.ts'

export const WATCH_MODES = ['changes', 'appears', 'gone', 'below', 'above'] as const
export type WatchMode = (typeof WATCH_MODES)[number]

export const isTextMode = (mode: WatchMode): boolean => mode === 'appears' || mode === 'gone'
export const isNumberMode = (mode: WatchMode): boolean => mode === 'below' || mode === 'above'

/** In minutes. */
export const WATCH_INTERVALS = [15, 60, 360, 1440] as const
export type WatchInterval = (typeof WATCH_INTERVALS)[number]

export const WATCH_ACTIONS = ['notify', 'skill', 'agent'] as const
export type WatchAction = (typeof WATCH_ACTIONS)[number]

export const MAIN_PROFILE_ONLY = 'Page watchers run in the Main profile only.'

/** What the user sets. */
export interface WatcherSettings {
  name: string
  url: string
  /** Of the watched part; empty for the whole page. */
  selector: string
  /**
   * Of a part in a list: what tells its row from the others, one text a line, each after the number of levels from the
   * part up to the element that has it.
   */
  row?: string | undefined
  /** The page's when the part was picked: many a page has another part in its place for narrow windows. */
  width?: number | undefined
  /** That part's text when it was picked. */
  selectorText: string
  mode: WatchMode
  text: string
  number: number | null
  every: WatchInterval
  /** What follows the notification. */
  action: WatchAction
  skillId?: string | undefined
  prompt?: string | undefined
}

export interface Watcher extends WatcherSettings {
  id: string
  active: boolean
  createdAt: number
  lastCheck?: number
  lastError?: string | null
  lastValue?: string | number | null
  /** Of the text that the next check of a "changes" watcher compares with. */
  lastHash?: string | null
  /** Whether the latest reading was of the address itself, and not of a page to which that led. */
  isDirect?: boolean
  /** Whether the page's own site had refused it something by then. */
  hasFailures?: boolean
  /** Whether the condition held at the latest reading. */
  lastHit?: boolean
  lastFired?: number
  unread?: boolean
  lastMessage?: string
}

export type WatcherSummary = Omit<Watcher, 'lastHash'> & { checking: boolean }

export interface WatcherList {
  watchers: WatcherSummary[]
  mainProfile: boolean
  skills: Pick<Skill, 'id' | 'name' | 'unattended'>[]
}

/** The number is as it was typed. */
export type WatcherForm = Omit<WatcherSettings, 'number'> & { id?: string | undefined; number: string | null }

export interface PickedPart {
  selector: string
  row: string
  width: number
  text: string
}

export interface PageName {
  url: string
  title: string
}

export const watcherMessages = {
  'watchers:list': fromWindow<void, WatcherList>(),
  'watchers:save': fromWindow<WatcherForm, Outcome<{ id: string }>>(),
  'watchers:update': fromWindow<{ id: string; active?: boolean; read?: boolean }, boolean>(),
  'watchers:delete': fromWindow<string, boolean>(),
  /** Answered when the check has ended. */
  'watchers:checkNow': fromWindow<string, boolean>(),
  /** Lets the user click a part of the selected tab's page; null after a cancel. */
  'watchers:pick': fromWindow<void, (PickedPart & PageName) | { error: string } | null>(),
  'watchers:currentPage': fromWindow<void, PageName | null>(),
  /** Null after a cancel. */
  'watchers:picked': fromContent<PickedPart | null>(),
}

/** What a check calls in its page. */
export interface WatcherPageScript {
  /** The text of the selected part, or of the whole page; null when the part is not there. */
  read(part: Pick<WatcherSettings, 'selector' | 'row' | 'mode'> & { wasRead: boolean }): string | null
}

/** Its name in the agent's world. */
export const WATCHER_PAGE_SCRIPT = 'corvellaWatchers'

export interface WatcherNotices {
  'watchers:event': { kind: 'checking'; id: string } | { kind: 'changed'; id?: string; manual?: boolean }
}

export interface WatcherPageNotices {
  'watchers:picking': boolean
}
