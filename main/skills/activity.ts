import type { SkillStep } from '../../messages/skills.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { getView } from '../tabs/viewManager.ts'

export interface Recording {
  page: PageView
  steps: SkillStep[]
  /** When the last step came. */
  steppedAt: number
  /** Once the user has stopped it, only what they have just typed still comes. They may go on before its end is read. */
  stage: 'runs' | 'finishes' | 'ends' | 'left'
  /** What the page told when it was last looked at. */
  alerts: string[]
  /** The passwords, codes and card numbers that its pages have got. They are kept nowhere else. */
  secrets: Set<string>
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
