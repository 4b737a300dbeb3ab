import { fromWindow } from './define.ts'

/** Why a tab stays awake. The texts also travel to other features, which word them in their own way. */
export type AwakeReason =
  | 'gone'
  | 'already asleep'
  | 'internal page'
  | 'private tab'
  | 'pinned tab'
  | 'playing audio'
  | 'on screen'
  | 'split view pane'
  | 'recently used'
  | 'loading'
  | 'DevTools open'
  | 'unsaved input'
  | 'form result page'
  | 'used by a skill'
  | 'selected meanwhile'
  | 'error'

export interface SleepGuard {
  /** One window puts tabs to sleep by the clock; the others leave it to that one. */
  leader: boolean
  /** The tabs that any window shows. */
  protectedIds: string[]
}

export type SleepPermission = { ok: true } | { ok: false; reason: AwakeReason }

export const sleepingTabsMessages = {
  'tabs:sleep-guard': fromWindow<void, SleepGuard>(),
  /** Whether the user left something in the tab's page that a new load would lose. */
  'tabs:has-unsaved-input': fromWindow<string, boolean>(),
  /** The last check before a tab's page ends. */
  'tabs:sleep-prepare': fromWindow<string, SleepPermission>(),
}

/** To the content script of every frame of a page, answered at once. */
export interface FrameQuestions {
  hasUnsavedInput: boolean
  /**
   * Until when a text that the user has typed stood in its field, in ms since 1970: a time that never comes while it
   * does, 0 without one.
   */
  usersTextUntil: number
  /** A recorder has reported the text that the user was still writing. */
  finishWriting: void
  /** The user is on their way to an entry of a list that the browser has opened in the page. */
  isChoosing: boolean
}
