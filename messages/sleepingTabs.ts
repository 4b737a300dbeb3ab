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
