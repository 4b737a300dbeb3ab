import type { SkillStep } from '../../messages/skills.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { getView } from '../tabs/viewManager.ts'

export interface Recording {
  page: PageView
  steps: SkillStep[]
  /** When the last step came, and with which title of the page. */
  steppedAt: number
  title: string
  /** Stops the recorders in the page and forgets the recording. */
  end(): void
}

export const recordings = new Map<NativeWindow, Recording>()

/** The tab of each window's replay. */
export const replaying = new Map<NativeWindow, string>()

export const isUsedBySkill = (tabId: string): boolean =>
  [...replaying.values()].includes(tabId) ||
  [...recordings.values()].some(({ page }) => page === getView(tabId))

/** What other features do when a skill has been deleted. */
export const afterDeletion: ((skillId: string) => Promise<void>)[] = []
