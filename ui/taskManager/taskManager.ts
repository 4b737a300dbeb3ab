import { tabs } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc } from '../util/ipc.ts'
import { keybindings } from '../windows/keybindings.ts'
import { allTabs, isAsleep } from './windowTabs.ts'

const dialog = async () => (await import('./taskManagerDialog.ts')).taskManagerDialog

export const taskManager = {
  initialize(): void {
    keybindings.defineShortcut('openTaskManager', async () => (await dialog()).toggle())
    commandBus.handle('task-manager', async () => (await dialog()).open())
    ipc.handle('taskman:tabsRequest', () =>
      allTabs().map(tab => {
        const { id, title, url, task } = tab
        return { id, title, url, task, asleep: isAsleep(tab), selected: id === tabs.getSelected() }
      }),
    )
  },
}
