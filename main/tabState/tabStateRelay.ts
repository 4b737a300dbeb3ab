import type { SavedTask, SharedChange, SharedEvent, TabState } from '../../messages/tabState.ts'
import { withinLimit } from '../../platform/timeLimit.ts'

/** A window as the relay sees it. Messages and questions must reach it in the order in which they are given. */
export interface TabStateWindow {
  readonly id: string | number
  send(name: 'tab-state-change-receive', change: SharedChange): void
  ask(name: 'read-tab-state', data: undefined): Promise<TabState>
}

/** A window that starts must not wait for one that hangs. */
const ANSWER_LIMIT = 2000

/**
 * Puts the tab changes of all windows into one order and tells every window. `savedTasks` are those that the next
 * start of the program would bring back.
 */
export function createTabStateRelay(
  openWindows: () => readonly TabStateWindow[],
  savedTasks: () => readonly SavedTask[] | undefined = () => undefined,
) {
  let revision = 0
  const shownTasks = new Map<string, string>()

  function relay(sourceWindowId: string, events: SharedEvent[]): void {
    revision++
    for (const window of openWindows()) {
      const isSource = String(window.id) === sourceWindowId
      window.send('tab-state-change-receive', { revision, sourceWindowId, events: isSource ? [] : events })
    }
  }

  function savedState(): TabState | undefined {
    const showing = new Map([...shownTasks].map(([id, taskId]) => [taskId, id]))
    const tasks = savedTasks()?.map(task => ({ ...task, selectedInWindow: showing.get(task.id) ?? null }))
    return tasks && { revision, tasks }
  }

  return {
    /** Handles `tab-state-change`. */
    change(windowId: string | number, events: SharedEvent[]): void {
      const source = String(windowId)
      if (!openWindows().some(window => String(window.id) === source)) {
        console.warn('warning: received tab state update from window after destruction, ignoring')
        return
      }
      for (const event of events) if (event[0] === 'task-selected') shownTasks.set(source, event[1])
      relay(source, events)
    },

    /** The task that a window shows, or last showed before its page was loaded again. */
    taskShownIn: (windowId: string | number): string | undefined => shownTasks.get(String(windowId)),

    /** A window is gone, in whatever way: no window shows its task now. */
    windowClosed(windowId: string | number): void {
      const source = String(windowId)
      const taskId = shownTasks.get(source)
      shownTasks.delete(source)
      if (taskId !== undefined) relay(source, [['task-updated', taskId, 'selectedInWindow', null]])
    },

    /**
     * The tasks for a window that starts, from the first of the others that answers. When they all hang, the saved
     * ones must do: a window that knows no tasks would soon be the one whose tasks are saved.
     */
    async getState(windowId: string | number): Promise<TabState | undefined> {
      const others = openWindows().filter(window => String(window.id) !== String(windowId))
      if (others.length === 0) throw new Error("secondary window doesn't exist as source for tab state")

      for (const window of others) {
        const state = await withinLimit(window.ask('read-tab-state', undefined), ANSWER_LIMIT).catch(error =>
          console.warn('A window could not give its tabs:', error),
        )
        if (state) return state
      }
      return savedState()
    },

    savedState,
  }
}
