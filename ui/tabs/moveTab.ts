import { tasks } from '../tabState/tabState.ts'
import type { TaskRecord } from '../tabState/taskList.ts'
import { browserUI } from './browserUI.ts'

/**
 * Moves tabs with their running pages into a task, one behind the other, after a tab of that task or to its front. A
 * task that is left without tabs is closed.
 */
export function moveTabs(tabIds: readonly string[], targetId: string, after: string | null): void {
  const target = tasks.get(targetId)
  if (!target) return
  let previous = after
  for (const tabId of tabIds) if (place(tabId, target, previous)) previous = tabId
  target.tabs.normalizePinned()
}

export const moveTab = (tabId: string, targetId: string, after: string | null): void =>
  moveTabs([tabId], targetId, after)

/** False for a tab that was closed meanwhile. */
function place(tabId: string, target: TaskRecord, after: string | null): boolean {
  const source = tasks.getTaskContainingTab(tabId)
  const [tab] = source?.tabs.splice(source.tabs.getIndex(tabId), 1) ?? []
  if (!source || !tab) return false

  const index = after === null ? 0 : target.tabs.getIndex(after) + 1
  const leaves = source !== target
  target.tabs.splice(index, 0, leaves ? { ...tab, selected: false } : tab)
  if (leaves) leaveBehind(source, tab.selected, target)
  return true
}

function leaveBehind(source: TaskRecord, wasSelected: boolean, target: TaskRecord): void {
  const [newest] = source.tabs.byLastUse()
  if (newest) {
    if (wasSelected) source.tabs.setSelected(newest.id)
    return
  }
  // The window goes where its last tab went, unless another window is there.
  if (source === tasks.getSelected() && target.selectedInWindow === null) browserUI.switchToTask(target.id)
  browserUI.closeTask(source.id)
}
