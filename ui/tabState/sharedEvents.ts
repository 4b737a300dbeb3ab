import type { SharedEvent, TabRecord, TabSplice } from '../../messages/tabState.ts'
import type { TabList } from './tabList.ts'
import type { TaskEvent } from './taskEvents.ts'
import { copyTask, type TaskList } from './taskList.ts'

/** An event of this window's model as the other windows need it, with the records as they are at this moment. */
export function toShared(tasks: TaskList, event: TaskEvent): SharedEvent | undefined {
  switch (event[0]) {
    case 'state-sync-change':
      return undefined
    case 'task-added': {
      const [name, id, , index] = event
      const task = tasks.get(id)
      return task ? [name, id, copyTask(task), index ?? null] : undefined
    }
    case 'tab-added': {
      const [name, id, tab, options, taskId] = event
      return [name, id, { ...tab }, options, taskId]
    }
    case 'tab-selected': {
      const [name, id, taskId] = event
      const tab = tasks.get(taskId)?.tabs.get(id)
      return tab && [name, id, taskId, tab.lastActivity]
    }
    case 'tab-splice': {
      const [name, taskId, start, deleteCount, ...tabs] = event
      const list = tasks.get(taskId)?.tabs
      return list && [name, taskId, describeSplice(list.tabs, start, deleteCount, tabs)]
    }
    default:
      return event
  }
}

function describeSplice(
  before: TabRecord[],
  start: number,
  deleteCount: number,
  placed: TabRecord[],
): TabSplice {
  // Two tabs change places in two splices, between which one of them stands there twice: it was not removed.
  const remaining = new Set(before.toSpliced(start, deleteCount, ...placed).map(tab => tab.id))
  const placedIds = new Set(placed.map(tab => tab.id))
  return {
    removed: before.map(tab => tab.id).filter(id => !remaining.has(id)),
    placed: placed.map(tab => ({ ...tab })),
    after: before.slice(0, start).findLast(tab => !placedIds.has(tab.id))?.id ?? null,
    start,
  }
}

/** The tabs that the splices of one change took out, until a later one places them again. */
type Lifted = Map<string, { tab: TabRecord; list: TabList }>

/**
 * Makes another window's change in a copy of the model and gives the events that were about tasks or tabs which the
 * copy no longer holds. The same changes in the same order make the same model everywhere.
 */
export function replay(
  tasks: TaskList,
  sourceWindowId: string,
  events: readonly SharedEvent[],
): SharedEvent[] {
  const lifted: Lifted = new Map()
  const skipped = events.filter(event => !replayEvent(tasks, sourceWindowId, event, lifted))
  tasks.forEach(({ tabs }) => {
    keepRules(tabs)
  })
  return skipped
}

/** Changes that are sound one by one can, made at the same time, part the pinned tabs or select two tabs. */
function keepRules(list: TabList): void {
  list.normalizePinned(false)
  const selected = list.getSelected()
  for (const tab of list.tabs) tab.selected = tab.id === selected
}

function replayEvent(tasks: TaskList, sourceWindowId: string, event: SharedEvent, lifted: Lifted): boolean {
  switch (event[0]) {
    case 'task-added': {
      const [, id, task, index] = event
      if (tasks.get(id)) return false
      tasks.add(structuredClone(task), index ?? undefined, false)
      return true
    }
    case 'task-updated': {
      const [, id, key, value] = event
      const task = tasks.get(id)
      if (!task) return false
      // A window that closes takes back its own mark, not that of a window which has taken over the task.
      if (key === 'selectedInWindow' && task.selectedInWindow !== sourceWindowId) return true
      tasks.update(id, { [key]: value }, false)
      return true
    }
    case 'task-selected':
      if (!tasks.get(event[1])) return false
      tasks.setSelected(event[1], false, sourceWindowId)
      return true
    case 'task-destroyed':
      return tasks.destroy(event[1], false) !== false
    case 'tab-added': {
      const [, id, tab, options, taskId] = event
      const list = tasks.get(taskId)?.tabs
      if (!list) return false
      lift(tasks, id, lifted)
      list.add(tab, options, false)
      return true
    }
    case 'tab-updated': {
      const [, id, key, value] = event
      // Another window may have moved the tab to another task meanwhile.
      const list = tasks.getTaskContainingTab(id)?.tabs
      list?.update(id, { [key]: value }, false)
      return list !== undefined
    }
    case 'tab-selected': {
      const [, id, taskId, lastActivity] = event
      const list = tasks.get(taskId)?.tabs
      if (!list?.has(id)) return false
      list.setSelected(id, false, lastActivity)
      return true
    }
    case 'tab-destroyed': {
      const [, id, taskId] = event
      const list = tasks.get(taskId)?.tabs
      return list !== undefined && list.destroy(id, false) !== false
    }
    case 'closed-tabs-forgotten':
      tasks.forgetClosedTabs(event[1], event[2], false)
      return true
    case 'tab-splice': {
      const [, taskId, splice] = event
      const list = tasks.get(taskId)?.tabs
      if (!list) return false
      replaySplice(tasks, list, splice, lifted)
      return true
    }
    default:
      console.warn('unimplemented event', event)
      throw new Error('unimplemented event')
  }
}

function replaySplice(tasks: TaskList, list: TabList, splice: TabSplice, lifted: Lifted): void {
  for (const id of splice.removed) if (list.has(id)) lift(tasks, id, lifted)

  const placed = splice.placed.map(tab => {
    lift(tasks, tab.id, lifted)
    const own = lifted.get(tab.id)
    if (!own) return { ...tab }
    // What other windows have changed in the tab meanwhile stays; only in a new task it brings its selection mark.
    return own.list === list ? own.tab : { ...own.tab, selected: tab.selected }
  })
  const anchor = splice.after === null ? -1 : list.getIndex(splice.after)
  const isAnchorGone = splice.after !== null && anchor === -1
  list.spliceNoEmit(isAnchorGone ? splice.start : anchor + 1, 0, ...placed)
}

/** A tab stands in one place only: whoever places it takes it from where it stood. */
function lift(tasks: TaskList, id: string, lifted: Lifted): void {
  const list = tasks.getTaskContainingTab(id)?.tabs
  const tab = list?.spliceNoEmit(list.getIndex(id), 1)[0]
  if (list && tab) lifted.set(id, { tab, list })
}
