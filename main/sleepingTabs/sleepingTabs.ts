import type { AwakeReason, SleepPermission } from '../../messages/sleepingTabs.ts'
import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { tabLogs } from '../devtools/capture.ts'
import { hasUnsavedFile } from '../downloads/downloads.ts'
import { neighbours } from '../neighbours.ts'
import { isUsedBySkill } from '../skills/activity.ts'
import { panesOf } from '../splitView/splitView.ts'
import { getView, onTabClosed } from '../tabs/viewManager.ts'
import { windows } from '../windows/windows.ts'

const MAX_STASHED = 300

interface Stashed {
  history: NavigationHistory
  url: string
  /** The page that the history was taken from. */
  pageId: number
}

/** The histories of sleeping tabs, the one that has slept longest first. */
const sleepHistory = new Map<string, Stashed>()

const selectedIn = (window: NativeWindow) => windows.getState(window).selectedView

function reasonToStay(id: string): AwakeReason | undefined {
  for (const window of windows.getAll()) {
    if (selectedIn(window) === id) return 'on screen'
    if (panesOf(window).includes(id)) return 'split view pane'
  }
  if (isUsedBySkill(id)) return 'used by a skill'
  if (getView(id)?.remote.isDriven) return 'DevTools open'
  // Loading it again would send no form: the server would answer with another page.
  const method = tabLogs.get(id)?.currentDocument?.method
  return method !== undefined && method !== 'GET' ? 'form result page' : undefined
}

function stash(id: string, page: PageView, history: NavigationHistory | undefined): void {
  sleepHistory.delete(id)
  const active = history?.entries[history.activeIndex]
  if (!history || !active) return
  sleepHistory.set(id, { history, url: active.url, pageId: page.id })
  if (sleepHistory.size > MAX_STASHED) sleepHistory.delete(sleepHistory.keys().next().value!)
}

async function prepare(id: string): Promise<SleepPermission> {
  const history = await getView(id)?.getNavigationHistory().catch(swallow)
  // Another window can have selected the tab meanwhile: from here on nothing waits.
  const page = getView(id)
  if (!page) return { ok: false, reason: 'already asleep' }
  const reason = reasonToStay(id)
  if (reason) return { ok: false, reason }
  stash(id, page, history)
  return { ok: true }
}

/** Gives the history once, and only to a new page that begins where the old one ended. */
function take(id: string, url: string): NavigationHistory | undefined {
  const stashed = sleepHistory.get(id)
  sleepHistory.delete(id)
  const isOver = stashed && !platform.pages.all().some(page => page.id === stashed.pageId)
  return isOver && stashed.url === url ? stashed.history : undefined
}

/** Tells the windows which tabs may sleep, and keeps their histories until they wake. */
export function initialize(): void {
  neighbours.sleepHistory = { take }

  handle('tabs:sleep-guard', (_, asking) => {
    const open = windows.getAll()
    return {
      leader: open.every(window => window.id >= asking.id),
      protectedIds: open.flatMap(window => [selectedIn(window) ?? [], panesOf(window)].flat()),
    }
  })
  handle('tabs:has-unsaved-input', async id => {
    const page = getView(id)
    if (page && hasUnsavedFile(page)) return true
    const answers = await page?.askFrames('hasUnsavedInput')
    return answers?.some(answer => answer !== false) ?? false
  })
  handle('tabs:sleep-prepare', prepare)
  handle('tabs:sleep-cancel', id => {
    sleepHistory.delete(id)
  })
  onTabClosed(id => sleepHistory.delete(id))
}
