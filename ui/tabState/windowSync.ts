import type { SharedChange, TabState } from '../../messages/tabState.ts'
import { ipc } from '../util/ipc.ts'
import { createSharedModel, type ShownTask } from './sharedModel.ts'
import { tasks } from './tabState.ts'

/** What the interface does when another window changed the task that this one shows. */
export interface ShownTaskActions {
  switchToTask(taskId: string): void
  addTask(): void
  showTaskOverlay(): void
}

const model = createSharedModel(tasks)
let syncTimeout: ReturnType<typeof setTimeout> | undefined
let isClosing = false

function sendEvents(): void {
  clearTimeout(syncTimeout)
  syncTimeout = undefined
  const events = model.takePending()
  if (events.length > 0) ipc.send('tab-state-change', events)
}

function follow(shown: ShownTask, actions: ShownTaskActions): void {
  if (shown === 'closed') {
    isClosing = true
    ipc.send('close')
  }
  if (shown === 'rearranged') {
    const task = tasks.getSelected()
    if (task) actions.switchToTask(task.id)
  }
  if (shown === 'taken') {
    const unused = tasks.findUnused()
    if (unused) actions.switchToTask(unused.id)
    else actions.addTask()
    actions.showTaskOverlay()
  }
}

/** Keeps the task model of this window and those of the other windows equal. */
export const windowSync = {
  initialize(actions: ShownTaskActions): void {
    tasks.journal = event => {
      model.record(event)
      syncTimeout ??= setTimeout(sendEvents)
    }

    const stop = ipc.on('tab-state-change-receive', (change: SharedChange) => {
      const shown = model.receive(change)
      if (!shown) return
      follow(shown, actions)
      if (isClosing) stop()
      tasks.emit('state-sync-change')
    })

    ipc.handle('read-tab-state', () => {
      sendEvents()
      return model.getState()
    })
  },

  /** For a window that is about to open: it asks any of the others. */
  sendChanges: sendEvents,

  /** Starts from the tasks of another window, without events. */
  adopt(state: TabState): void {
    model.adopt(state)
  },

  /** The window closes because its task was closed elsewhere: what it still shows of it is not to be saved. */
  get isClosing(): boolean {
    return isClosing
  },
}
