import { browserUI } from './browserUI.ts'
import { tasks } from './tabState/tabState.ts'

/**
 * Moves a tab with its running page into a task, behind another tab or to the front. A task that it was the last tab
 * of is closed.
 */
export function moveTab(tabId: string, targetId: string, after: string | null): void {
  const source = tasks.getTaskContainingTab(tabId)
  const target = tasks.get(targetId)
  if (!source || !target) return

  const [tab] = source.tabs.splice(source.tabs.getIndex(tabId), 1)
  if (!tab) return
  const place = after === null ? 0 : target.tabs.getIndex(after) + 1
  const leaves = source !== target
  target.tabs.splice(place, 0, leaves ? { ...tab, selected: false } : tab)
  target.tabs.normalizePinned()
  if (!leaves) return

  const [newest] = source.tabs.get().sort((a, b) => b.lastActivity - a.lastActivity)
  if (newest) {
    if (tab.selected) source.tabs.setSelected(newest.id)
    return
  }
  // The window goes where its last tab went.
  if (source === tasks.getSelected()) browserUI.switchToTask(targetId)
  browserUI.closeTask(source.id)
}
