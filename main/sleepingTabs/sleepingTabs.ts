import type { AwakeReason, SleepPermission } from '../../messages/sleepingTabs.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { tabLogs } from '../devtools/capture.ts'
import { hasUnsavedFile } from '../downloads/downloads.ts'
import { isUsedBySkill } from '../skills/activity.ts'
import { panesOf } from '../splitView/splitView.ts'
import { getView } from '../tabs/viewManager.ts'
import { windows } from '../windows/windows.ts'

const selectedIn = (window: NativeWindow) => windows.getState(window).selectedView

/**
 * Loading it again would send no form: the server would answer with another page. The log still knows it after a
 * download from that page, but nothing while the capture is off.
 */
const isFormResult = (id: string, page: PageView) =>
  (tabLogs.get(id)?.currentDocument?.method ?? 'GET') !== 'GET' || platform.pages.wasPosted(page)

function reasonToStay(id: string): AwakeReason | undefined {
  for (const window of windows.getAll()) {
    if (selectedIn(window) === id) return 'on screen'
    if (panesOf(window).includes(id)) return 'split view pane'
  }
  if (isUsedBySkill(id)) return 'used by a skill'
  const page = getView(id)
  if (page?.remote.isDriven) return 'DevTools open'
  return page && isFormResult(id, page) ? 'form result page' : undefined
}

function prepare(id: string): SleepPermission {
  if (!getView(id)) return { ok: false, reason: 'already asleep' }
  const reason = reasonToStay(id)
  return reason ? { ok: false, reason } : { ok: true }
}

/** Tells the windows which tabs may sleep. */
export function initialize(): void {
  handle('tabs:sleep-guard', (_, asking) => {
    const open = windows.getAll()
    return {
      leader: open.every(window => window.id >= asking.id),
      protectedIds: open.flatMap(window => [selectedIn(window) ?? [], panesOf(window)].flat()),
    }
  })
  handle('tabs:has-unsaved-input', async id => {
    const page = getView(id)
    if (!page) return false
    if (hasUnsavedFile(page)) return true
    // Its window is closed, and no frame there to ask.
    if (!page.live) return page.holdsText
    const answers = await page.askFrames('hasUnsavedInput')
    return answers.some(answer => answer !== false)
  })
  handle('tabs:sleep-prepare', prepare)
}
