import { fill, l } from '../../localization/index.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { searchbarUtils } from '../searchbar/searchbarUtils.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import type { TaskRecord } from '../tabState/taskList.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { sessionRestore } from '../tabs/sessionRestore.ts'

const NAME = 'restoreTask'
const OFFERED_FOR = 15_000
const MAX_TITLE_LENGTH = 45

function formatTitle({ title }: TabRecord): string {
  if (!title) return l('newTabLabel')
  const real = searchbarUtils.getRealTitle(title).trim()
  return real.length > MAX_TITLE_LENGTH ? `"${real.slice(0, MAX_TITLE_LENGTH).trim()}..."` : `"${real}"`
}

/** Names the first two, and tells how many follow. */
function describeTabs(all: readonly TabRecord[]): string {
  const titles = all.map(formatTitle)
  if (titles.length > 2) return fill(l('taskDescriptionThree'), { '%t': titles, '%n': titles.length - 2 })
  return titles.length === 2 ? fill(l('taskDescriptionTwo'), { '%t': titles }) : titles.join('')
}

function findPrevious(): TaskRecord | undefined {
  const [, previous] = tasks.byLastUse()
  return previous?.tabs.count() ? previous : undefined
}

function returnTo(id: string): void {
  const emptyTask = tasks.getSelected()
  browserUI.switchToTask(id)
  if (emptyTask) browserUI.closeTask(emptyTask.id)
}

/** After a start with a new task, offers the way back to the one that was in use before. */
export const restoreTaskPlugin = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      trigger: text =>
        text === '' &&
        performance.now() < OFFERED_FOR &&
        tabs.isEmpty() &&
        sessionRestore.createdNewTaskOnStartup,
      showResults() {
        const previous = findPrevious()
        if (!previous) return undefined
        return () =>
          searchbarPlugins.addResult(NAME, {
            icon: 'carbon:redo',
            title: l('returnToTask'),
            descriptionBlock: describeTabs(previous.tabs.byLastUse()),
            click: () => returnTo(previous.id),
          })
      },
    })
  },
}
