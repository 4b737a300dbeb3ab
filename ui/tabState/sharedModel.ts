import type { SharedChange, SharedEvent, TabState } from '../../messages/tabState.ts'
import { replay, toShared } from './sharedEvents.ts'
import type { TaskEvent } from './taskEvents.ts'
import { copyTask, TaskList, type TaskRecord } from './taskList.ts'

/**
 * What another window's change did to the task that this window shows. After "closed" the task is still in the model,
 * so that the interface holds until the window goes.
 */
export type ShownTask = 'unchanged' | 'rearranged' | 'taken' | 'closed'

/**
 * Keeps a window's model equal to those of the other windows.
 *
 * The main process puts the changes of all windows into one order. `agreed` is the model after those that have come
 * back in this order, and the same in every window. This window's model is `agreed` with the own changes on top that
 * are still on their way, so changes made in two windows at the same time end alike in both.
 */
export function createSharedModel(tasks: TaskList) {
  let agreed = new TaskList()
  let revision = 0
  /** Own changes that have no place in the order yet, and those that were not even sent. */
  const sent: SharedEvent[][] = []
  let pendingEvents: SharedEvent[] = []
  let waitForOrder: (() => void)[] = []

  function withOwnChanges(): TaskList {
    if (sent.length === 0 && pendingEvents.length === 0) return agreed
    const expected = listOf(agreed.getCopyableState())
    for (const events of [...sent, pendingEvents]) replay(expected, tasks.windowId, events)
    return expected
  }

  function update(): ShownTask {
    const expected = withOwnChanges()
    const shown = tasks.getSelected()
    const shownLater = shown && expected.get(shown.id)
    const isClosed = shown !== undefined && !shownLater?.tabs.count()
    const before = shown && arrangementOf(shown)
    align(tasks, expected, isClosed ? shown : undefined)

    if (isClosed) return 'closed'
    if (!shown) return 'unchanged'
    if (shown.selectedInWindow !== tasks.windowId) return 'taken'
    return arrangementOf(shown) === before ? 'unchanged' : 'rearranged'
  }

  function confirm(): void {
    replay(agreed, tasks.windowId, sent.shift() ?? [])
    if (sent.length > 0) return
    for (const goOn of waitForOrder) goOn()
    waitForOrder = []
  }

  return {
    /** Takes down a change of this window. */
    record(event: TaskEvent): void {
      const shared = toShared(tasks, event)
      if (shared) pendingEvents.push(shared)
    },

    /** The changes to send now. */
    takePending(): SharedEvent[] {
      const events = pendingEvents
      pendingEvents = []
      if (events.length > 0) sent.push(events)
      return events
    },

    /** Gives nothing when the change was this window's own, or already in the state that it started from. */
    receive(change: SharedChange): ShownTask | undefined {
      if (change.revision <= revision) return undefined
      revision = change.revision
      if (change.sourceWindowId === tasks.windowId) {
        confirm()
        return undefined
      }

      let shown: ShownTask
      try {
        const skipped = replay(agreed, change.sourceWindowId, change.events)
        if (skipped.length > 0) console.warn('changes of tabs or tasks that are gone:', skipped)
      } finally {
        shown = update()
      }
      return shown
    },

    /** Starts from the model of another window. */
    adopt(state: TabState): void {
      agreed = listOf(state)
      revision = state.revision
      update()
    },

    /** The state for a new window: with all that this window has changed until now, and in its order of tasks. */
    async getState(): Promise<TabState> {
      if (sent.length > 0) await new Promise<void>(resolve => waitForOrder.push(resolve))
      const copies = agreed.getCopyableState().tasks
      return {
        revision,
        tasks: copies.sort((one, other) => tasks.getIndex(one.id) - tasks.getIndex(other.id)),
      }
    },
  }
}

function listOf(state: ReturnType<TaskList['getCopyableState']>): TaskList {
  const list = new TaskList()
  for (const task of state.tasks) list.add(task, undefined, false)
  return list
}

const arrangementOf = ({ tabs }: TaskRecord): string =>
  [tabs.getSelected(), ...tabs.tabs.map(tab => tab.id)].join()

/**
 * Makes the model equal to the expected one. Its tab lists stay the same objects, because the interface holds one of
 * them, and its tasks keep their order, which is each window's own.
 */
function align(tasks: TaskList, expected: TaskList, except?: TaskRecord): void {
  for (const task of tasks.slice()) {
    if (task !== except && !expected.get(task.id)) tasks.destroy(task.id, false)
  }
  expected.forEach((task, index) => {
    const own = tasks.get(task.id)
    if (!own) {
      const before = expected.byIndex(index - 1)
      tasks.add(copyTask(task), before && tasks.getIndex(before.id) + 1, false)
    } else if (own !== except) {
      alignTask(own, task)
    }
  })
}

function alignTask(own: TaskRecord, { tabs, tabHistory, ...fields }: TaskRecord): void {
  Object.assign(own, fields)
  own.tabs.spliceNoEmit(0, own.tabs.count(), ...tabs.get())
  own.tabHistory.stack.splice(0, own.tabHistory.stack.length, ...tabHistory.stack)
}
