import { isViewable } from '../../ext/viewers/addresses.ts'
import { l } from '../../localization/index.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import type { MenuItem } from '../elements/menu.ts'
import { neighbours } from '../neighbours.ts'
import { readerView } from '../readerView/readerView.ts'
import { tasks } from '../tabState/tabState.ts'
import { windowSync } from '../tabState/windowSync.ts'
import { ipc } from '../util/ipc.ts'
import { unlessFocused } from '../windows/focusMode.ts'
import { browserParity } from './browserParity.ts'
import { browserUI } from './browserUI.ts'
import { moveTab } from './moveTab.ts'

/** The page goes along with its history: the new window takes it over. */
async function moveToNewWindow(tabId: string): Promise<void> {
  const task = tasks.getTaskContainingTab(tabId)
  const mayMove = await ipc.invoke('mayMoveTab', tabId)
  // The user may have asked for it twice.
  if (!mayMove || !task || tasks.getTaskContainingTab(tabId)?.id !== task.id) return
  if (task.tabs.count() === 1) task.tabs.add()
  const beside = task.tabs.getSelected() === tabId ? neighbours.splitView?.beside(tabId) : undefined
  const newTask = tasks.add({}, tasks.getIndex(task.id) + 1)
  moveTab(tabId, newTask, null)
  if (beside) task.tabs.setSelected(beside)
  windowSync.sendChanges()
  ipc.send('newWindow', { initialTask: newTask })
  browserUI.switchToTask(task.id)
}

export function readerItems({ id, url }: TabRecord): MenuItem[] {
  if (!url) return []
  if (readerView.isReader(id)) return [{ label: l('exitReaderView'), click: () => readerView.exit(id) }]
  if (!isViewable(url)) return []
  return [{ label: l('enterReaderView'), click: () => readerView.enter(id, url) }]
}

export const duplicateItems = ({ id }: TabRecord): MenuItem[] => [
  { label: l('appMenuDuplicateTab'), click: () => browserUI.duplicateTab(id) },
  { label: l('tabMenuNewWindow'), click: unlessFocused(() => moveToNewWindow(id)) },
]

export const reloadItems = ({ id }: TabRecord): MenuItem[] => [
  { label: l('tabMenuReload'), click: () => browserParity.reload(id) },
]

export const pinItems = ({ id, pinned }: TabRecord): MenuItem[] => [
  { label: pinned ? 'Unpin tab' : 'Pin tab', click: () => browserParity.togglePin(id) },
]
