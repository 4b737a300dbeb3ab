import type { ClosedTabs, TabRecord, TabUpdate, TaskFields, TaskUpdate } from '../../messages/tabState.ts'

/** A task as it was given to the task list. */
export interface AddedTask extends TaskFields {
  tabs?: TabRecord[]
  tabHistory?: ClosedTabs
}

export interface AddTabOptions {
  atEnd?: boolean
  /** The place to which the tab comes back. */
  at?: number
}

/** The events of the task model with their arguments. Records are the model's own, not copies. */
export interface TaskEvents {
  'task-added': [taskId: string, task: AddedTask, index: number | undefined]
  'task-updated': [taskId: string, ...update: TaskUpdate]
  'task-selected': [taskId: string]
  'task-destroyed': [taskId: string]
  'tab-added': [tabId: string, tab: TabRecord, options: AddTabOptions, taskId: string]
  'tab-updated': [tabId: string, ...update: TabUpdate, taskId: string]
  'tab-selected': [tabId: string, taskId: string]
  'tab-destroyed': [tabId: string, taskId: string]
  'closed-tabs-forgotten': [since: number, addresses: readonly string[] | undefined]
  'tab-splice': [taskId: string, start: number, deleteCount: number, ...tabs: TabRecord[]]
  /** Changes of another window are in the model. */
  'state-sync-change': []
}

export type TaskEvent = {
  [Name in keyof TaskEvents]: [name: Name, ...args: TaskEvents[Name]]
}[keyof TaskEvents]
