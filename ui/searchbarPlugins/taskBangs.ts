import { fuzzyScore } from '../../ext/fuzzyScore.ts'
import { l } from '../../localization/index.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { neighbours } from '../neighbours.ts'
import { formatRelativeDate } from '../searchbar/formatRelativeDate.ts'
import type { Draw } from '../searchbar/searchbarPlugins.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import type { TaskRecord } from '../tabState/taskList.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { moveTab } from '../tabs/moveTab.ts'
import { webviews } from '../webviews/webviews.ts'
import { unlessFocused } from '../windows/focusMode.ts'
import type { CustomBang } from './bangsPlugin.ts'
import { taskName } from './openPages.ts'

/** As long as the task overlay shows what became of a tab or a task. */
const OVERLAY_SHOWN_FOR = 600
const MIN_FUZZY_SCORE = 0.4

function showOverlayBriefly(): void {
  neighbours.taskOverlay?.show()
  setTimeout(() => neighbours.taskOverlay?.hide(), OVERLAY_SHOWN_FOR)
}

/** The other tasks whose names fit a text, the one used last first. */
function findTasks(text: string): TaskRecord[] {
  const query = text.toLowerCase()
  const fits = (task: TaskRecord) => {
    const name = taskName(task).toLowerCase()
    return name.includes(query) || fuzzyScore(name, query) > MIN_FUZZY_SCORE
  }
  return tasks.byLastUse(task => task !== tasks.getSelected() && fits(task))
}

/** Lists the tasks that fit; a click chooses one. */
const listTasks =
  (choose: (task: TaskRecord) => void) =>
  (text: string): Draw =>
  () => {
    for (const [index, task] of findTasks(text).entries()) {
      searchbarPlugins.addResult('bangs', {
        icon: 'carbon:folder',
        title: taskName(task),
        secondaryText: formatRelativeDate(tasks.getLastActivity(task.id)),
        fakeFocus: index === 0 && text !== '',
        click() {
          tabEditor.hide()
          choose(task)
        },
      })
    }
  }

const moveToTask = unlessFocused((task: TaskRecord) => {
  const tabId = tabs.getSelected()
  if (tabId === null) return
  moveTab(tabId, task.id, task.tabs.getAtIndex(task.tabs.count() - 1)?.id ?? null)
  browserUI.switchToTask(task.id)
  browserUI.switchToTab(tabId)
  showOverlayBriefly()
})

function createTask(name: string): TaskRecord {
  const selected = tasks.getSelected()
  const id = tasks.add({ name: name || null }, selected && tasks.getIndex(selected.id) + 1)
  return tasks.get(id)!
}

const switchToTask = unlessFocused((task: TaskRecord | undefined) => {
  if (task) browserUI.takeTask(task)
  else neighbours.taskOverlay?.show()
})

const addTask = unlessFocused((name: string) => {
  neighbours.taskOverlay?.show()
  setTimeout(() => {
    neighbours.taskOverlay?.hide()
    browserUI.addTask()
    const added = tasks.getSelected()
    if (name && added) tasks.update(added.id, { name })
  }, OVERLAY_SHOWN_FOR)
})

/** A number alone is a task's place in the list, unless a task is called so. */
function findTaskToClose(text: string): TaskRecord | undefined {
  if (text === '') return tasks.getSelected()
  const named = tasks.find(({ name }) => name?.toLowerCase() === text.toLowerCase())
  return named ?? (/^\d+$/.test(text) ? tasks.byIndex(Number(text) - 1) : undefined)
}

async function closeTask(text: string): Promise<void> {
  const task = findTaskToClose(text)
  if (!task || !(await webviews.mayClose(task.tabs.get()))) return
  const wasSelected = task === tasks.getSelected()
  browserUI.closeTask(task.id)
  if (wasSelected) showOverlayBriefly()
}

function nameTask(name: string): void {
  const selected = tasks.getSelected()
  if (selected) tasks.update(selected.id, { name: name || null })
}

/** The commands that work with tasks, in the order in which they are listed. */
export const taskBangs = (): CustomBang[] => [
  {
    phrase: '!movetotask',
    snippet: l('moveToTask'),
    icon: 'carbon:folder-move-to',
    showSuggestions: listTasks(moveToTask),
    fn: unlessFocused(text => moveToTask((text && findTasks(text)[0]) || createTask(text))),
  },
  {
    phrase: '!task',
    snippet: l('switchToTask'),
    icon: 'carbon:folder',
    showSuggestions: listTasks(switchToTask),
    fn: text => switchToTask(text ? findTasks(text)[0] : undefined),
  },
  {
    phrase: '!newtask',
    snippet: l('createTask'),
    icon: 'carbon:folder-add',
    isAction: true,
    fn: addTask,
  },
  { phrase: '!closetask', snippet: l('closeTask'), icon: 'carbon:folder-off', fn: closeTask },
  { phrase: '!nametask', snippet: l('nameTask'), fn: nameTask },
]
