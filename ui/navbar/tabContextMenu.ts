import { l } from '../../localization/index.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import { type MenuItem, openMenu } from '../elements/menu.ts'
import { neighbours } from '../neighbours.ts'
import { sleepingTabs } from '../sleepingTabs/sleepingTabs.ts'
import { splitView } from '../splitView/splitView.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { browserParity } from '../tabs/browserParity.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { moveTab } from '../tabs/moveTab.ts'
import { ipc } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'

/** The page goes along with its history: the new window takes it over. */
function moveToNewWindow(tabId: string): void {
  const task = tasks.getSelected()
  if (!task) return
  if (task.tabs.count() === 1) task.tabs.add()
  const newTask = tasks.add({}, tasks.getIndex(task.id) + 1)
  moveTab(tabId, newTask, null)
  ipc.send('newWindow', { initialTask: newTask })
  browserUI.switchToTask(task.id)
}

function readerItems({ id, url }: TabRecord): MenuItem[] {
  const { readerView } = neighbours
  if (!readerView || !url) return []
  if (readerView.isReader(id)) return [{ label: l('exitReaderView'), click: () => readerView.exit(id) }]
  if (urlParser.isInternalURL(url)) return []
  return [{ label: l('enterReaderView'), click: () => readerView.enter(id, url) }]
}

function splitItems({ id }: TabRecord): MenuItem[] {
  if (!splitView.isPane(id)) return [{ label: 'Open in split view', click: () => splitView.openWith(id) }]
  return [
    { label: 'Close split view', click: splitView.close },
    { label: 'Swap split panes', click: splitView.swap },
  ]
}

function sleepItems({ id }: TabRecord): MenuItem[] {
  if (!sleepingTabs.canSleepNow(id)) return []
  return [{ label: 'Put tab to sleep', click: () => void sleepingTabs.sleepTabWithFeedback(id) }]
}

/** The menu of a tab in the strip. */
export const tabContextMenu = {
  show(tabId: string): void {
    const tab = tabs.get(tabId)
    if (!tab) return
    openMenu([
      [
        { label: l('appMenuDuplicateTab'), click: () => browserUI.duplicateTab(tabId) },
        { label: l('tabMenuNewWindow'), click: () => moveToNewWindow(tabId) },
        ...readerItems(tab),
        { label: l('tabMenuReload'), click: () => browserParity.reload(tabId) },
      ],
      [
        { label: tab.pinned ? 'Unpin tab' : 'Pin tab', click: () => browserParity.togglePin(tabId) },
        ...splitItems(tab),
        ...sleepItems(tab),
      ],
    ])
  },

  initialize(): void {
    document.getElementById('tabs-inner')?.addEventListener('contextmenu', event => {
      const tab = (event.target as Element).closest<HTMLElement>('.tab-item')
      if (!tab) return
      event.preventDefault()
      event.stopPropagation()
      tabContextMenu.show(tab.dataset.tab ?? '')
    })
  },
}
