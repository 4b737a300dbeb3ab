import { browserUI } from './browserUI.ts'
import { focusMode } from './focusMode.ts'
import { modalMode } from './modalMode.ts'
import { tabs } from './tabState/tabState.ts'
import { ipc } from './util/ipc.ts'
import { webviews } from './webviews.ts'

function mayAddTabs(): boolean {
  if (modalMode.enabled()) return false
  if (!focusMode.enabled()) return true
  focusMode.warn()
  return false
}

const onSelectedTab = (act: (tabId: string) => void) => () => {
  const selected = tabs.getSelected()
  if (selected !== null) act(selected)
}

/** Carries out what the main process asks of the window: commands of the menus, and addresses to open. */
export const menuRenderer = {
  initialize(): void {
    ipc.on('addTab', ({ url }) => {
      if (mayAddTabs()) browserUI.addTab(tabs.add({ url }, { atEnd: true }), { enterEditMode: !url })
    })
    ipc.on('addPrivateTab', () => {
      if (mayAddTabs()) browserUI.addTab(tabs.add({ private: true }))
    })
    ipc.on('goBack', onSelectedTab(webviews.goBackIgnoringRedirects))
    ipc.on(
      'goForward',
      onSelectedTab(tabId => webviews.call(tabId, 'goForward')),
    )
  },
}
