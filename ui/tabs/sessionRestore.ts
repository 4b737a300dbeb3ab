import type { SavedSession, WindowSession } from '../../messages/windows/session.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { neighbours } from '../neighbours.ts'
import { tabState, tabs, tasks } from '../tabState/tabState.ts'
import { windowSync } from '../tabState/windowSync.ts'
import { swallow } from '../util/debug.ts'
import { ipc, startRecord } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { statistics } from '../windows/statistics.ts'
import { browserUI } from './browserUI.ts'

const SHOW_PREVIOUS = 1
const KEEP_IN_BACKGROUND = 2
const FORGET_SHOWN_TASKS = 3
const SHOW_TASK_LIST = 2

const ERROR_PAGE = 'zuli://app/pages/sessionRestoreError/index.html'

/** Until the tasks are back, an empty list must never be taken for what the user has. */
let isRestored = false
let hasNewTask = false

const startOption = () => Number(settings.get('startupTabOption') ?? KEEP_IN_BACKGROUND)

function getSession(): WindowSession | undefined {
  if (!isRestored || windowSync.isClosing) return undefined
  const forgets = startOption() === FORGET_SHOWN_TASKS
  return {
    tasks: tasks
      .getStringifyableState()
      .tasks.map(task => ({ ...task, tabs: task.tabs.filter(tab => !tab.private) })),
    forgottenTasks: tasks.filter(task => forgets && task.selectedInWindow !== null).map(task => task.id),
  }
}

function startEmpty(): void {
  tasks.setSelected(tasks.add())
  browserUI.addTab()
}

function showTask(id: string): void {
  browserUI.switchToTask(id)
  const selected = tabs.getSelected()
  if (tabs.isEmpty() && selected !== null) tabEditor.show(selected)
}

function restoreTasks(session: SavedSession, showsPrevious: boolean): void {
  for (const task of session.tasks) {
    const id = tasks.add(task)
    if (task.tabs.length === 0) tasks.get(id)?.tabs.add()
  }
  const [newest] = tasks.byLastUse()
  if (!newest) return
  if (showsPrevious || newest.tabs.isEmpty()) {
    showTask(newest.id)
    return
  }
  hasNewTask = true
  const last = tasks.byIndex(tasks.getLength() - 1)
  if (last?.tabs.isEmpty() && !last.name) {
    showTask(last.id)
  } else {
    tasks.setSelected(newest.id)
    browserUI.addTask()
  }
}

function showError(backup = ''): void {
  statistics.incrementValue('sessionRestorationErrors')
  tabState.initialize()
  const taskId = tasks.add()
  const url = `${ERROR_PAGE}?backupLoc=${encodeURIComponent(backup)}`
  tasks.get(taskId)?.tabs.add({ url })
  browserUI.switchToTask(taskId)
}

async function restoreSaved(session: SavedSession | undefined, showsPrevious: boolean): Promise<void> {
  if (!session?.tasks.length) {
    startEmpty()
    return
  }
  try {
    restoreTasks(session, showsPrevious)
  } catch (error) {
    console.error('restoring session failed: ', error)
    showError(await ipc.invoke('backUpSession').catch(swallow))
  }
}

function joinOtherWindows(): void {
  const initialTask = startRecord.args['initial-task']
  if (initialTask !== undefined && tasks.get(initialTask)) {
    browserUI.switchToTask(initialTask)
    return
  }
  const unused = tasks.findUnused()
  if (unused) showTask(unused.id)
  else browserUI.addTask()
}

/** Brings the tasks and tabs back, and tells the main process what to keep for the next start. */
export const sessionRestore = {
  initialize(): void {
    ipc.handle('read-session', getSession)
    ipc.on('session-not-saved', () => statistics.incrementValue('sessionRestoreSaveAsyncWriteErrors'))
  },

  /** True when the tasks of the last run wait in the background behind a new one. */
  get createdNewTaskOnStartup(): boolean {
    return hasNewTask
  },

  /** The last step of a window's start. */
  async restore(): Promise<void> {
    const { session: start } = startRecord
    if (start.kind === 'saved') await restoreSaved(start.session, startOption() === SHOW_PREVIOUS)
    if (start.kind === 'recovered') await restoreSaved(start.session, true)
    if (start.kind === 'damaged') showError(start.backup)
    if (start.kind === 'shared') {
      if (start.state) windowSync.adopt(start.state)
      joinOtherWindows()
    }
    isRestored = true

    const selected = tabs.getSelected()
    if (startRecord.typedText && selected !== null) tabEditor.show(selected, startRecord.typedText)

    const opensFresh = !('launch-window' in startRecord.args) && !('initial-task' in startRecord.args)
    if (opensFresh && settings.get('newWindowOption') === SHOW_TASK_LIST) neighbours.taskOverlay?.show()
  },
}
