import type { SavedTask, TaskCopy, TaskFields, TaskUpdate } from '../../messages/tabState.ts'
import { getRandomId } from './randomId.ts'
import { TabList } from './tabList.ts'
import { TabStack } from './tabStack.ts'
import type { TaskEvent, TaskEvents } from './taskEvents.ts'

export interface TaskRecord extends TaskFields {
  tabs: TabList
  tabHistory: TabStack
}

export interface TaskListOptions {
  /** The window whose tasks these are; none for a copy in the background. */
  windowId?: string
  now?: () => number
  /** Called when this window shows the tabs of another task. */
  onShow?: (tabs: TabList) => void
}

type AnyListener = (...args: unknown[]) => void

const COLLAPSE_AGE = 7 * 24 * 60 * 60 * 1000

export function copyTask(task: TaskRecord): TaskCopy {
  const { depth, stack } = task.tabHistory
  return { ...task, tabs: task.tabs.get(), tabHistory: { depth, stack: [...stack] } }
}

/**
 * The tab model of a window: every task of the browser with its tabs, and one stream of change events.
 *
 * With `emit` false an operation raises no event, and other windows don't learn of it.
 */
export class TaskList {
  /** The fields that are not saved. */
  static readonly temporaryProperties: readonly string[] = ['selectedInWindow'] satisfies (keyof TaskFields)[]

  windowId: string
  readonly now: () => number
  readonly tasks: TaskRecord[] = []
  readonly events: { name: string; fn: AnyListener }[] = []
  readonly pendingCallbacks: [fn: AnyListener, args: unknown[]][] = []
  pendingCallbackTimeout: ReturnType<typeof setTimeout> | undefined
  /**
   * Told of every change while it happens, before a later one of the same turn can touch the records; "tab-splice"
   * comes before its change.
   */
  journal: ((event: TaskEvent) => void) | undefined
  readonly #onShow: (tabs: TabList) => void

  constructor({ windowId = '', now = Date.now, onShow = () => {} }: TaskListOptions = {}) {
    this.windowId = windowId
    this.now = now
    this.#onShow = onShow
  }

  /** Listens to one event, or with "*" to all of them. Listeners run after the turn that made the change. */
  on<Name extends keyof TaskEvents>(name: Name, fn: (...args: TaskEvents[Name]) => void): void
  on(name: '*', fn: (...event: TaskEvent) => void): void
  on(name: string, fn: unknown): void {
    this.events.push({ name, fn: fn as AnyListener })
  }

  emit<Name extends keyof TaskEvents>(name: Name, ...args: TaskEvents[Name]): void {
    const event = [name, ...args] as unknown as TaskEvent
    this.journal?.(event)
    for (const listener of this.events) {
      if (listener.name === name) this.pendingCallbacks.push([listener.fn, args])
      if (listener.name === '*') this.pendingCallbacks.push([listener.fn, event])
    }
    // One timer for all: a single action may raise hundreds of events, and timers are slow to arm.
    if (this.pendingCallbacks.length > 0) this.pendingCallbackTimeout ??= setTimeout(() => this.#deliver())
  }

  #deliver(): void {
    // What the listeners raise joins the end of the queue and is delivered in the same run.
    for (const [fn, args] of this.pendingCallbacks) {
      try {
        fn(...args)
      } catch (error) {
        console.error(error)
      }
    }
    this.pendingCallbacks.length = 0
    this.pendingCallbackTimeout = undefined
  }

  /** Adds a task at the end, or at an index from 1 on. The lists of tabs that it is given become its own. */
  add(task: Partial<TaskCopy> = {}, index?: number, emit = true): string {
    const { tabs, tabHistory, collapsed } = task
    const record: TaskRecord = {
      name: task.name || null,
      tabs: new TabList(tabs, this),
      tabHistory: new TabStack(tabHistory, tabId => this.getTaskContainingTab(tabId) !== null),
      ...(collapsed !== undefined && { collapsed }),
      id: String(task.id || getRandomId()),
      selectedInWindow: task.selectedInWindow ?? null,
    }
    this.tasks.splice(index || this.tasks.length, 0, record)
    if (emit) this.emit('task-added', record.id, { ...record, tabs, tabHistory }, index)
    return record.id
  }

  update(id: string, data: Partial<Omit<TaskFields, 'id'>>, emit = true): void {
    const task = this.get(id)
    if (!task) throw new ReferenceError('Attempted to update a task that does not exist.')

    for (const [key, value] of Object.entries(data)) {
      if (value === undefined) throw new ReferenceError(`Key ${key} is undefined.`)
      Object.assign(task, { [key]: value })
      if (emit) this.emit('task-updated', id, ...([key, value] as TaskUpdate))
    }
  }

  /** What the session file keeps. */
  getStringifyableState(): { tasks: SavedTask[] } {
    const tasks = this.tasks.map(task => {
      const { depth, stack } = task.tabHistory
      const saved = { ...task, tabs: task.tabs.getStringifyableState(), tabHistory: { depth, stack } }
      const fields = Object.entries(saved).filter(([key]) => !TaskList.temporaryProperties.includes(key))
      return Object.fromEntries(fields) as unknown as SavedTask
    })
    return { tasks }
  }

  /** Everything, for another copy of the model. */
  getCopyableState(): { tasks: TaskCopy[] } {
    return { tasks: this.tasks.map(copyTask) }
  }

  get(id: string): TaskRecord | null {
    return this.tasks.find(task => task.id === id) ?? null
  }

  /** The task that this window shows. */
  getSelected(): TaskRecord | undefined {
    return this.tasks.find(task => task.selectedInWindow === this.windowId)
  }

  byIndex(index: number): TaskRecord | undefined {
    return this.tasks[index]
  }

  getTaskContainingTab(tabId: string): TaskRecord | null {
    return this.tasks.find(task => task.tabs.has(tabId)) ?? null
  }

  getIndex(id: string): number {
    return this.tasks.findIndex(task => task.id === id)
  }

  /** Shows a task in a window; a window that showed it until now shows none. */
  setSelected(id: string, emit = true, onWindow = this.windowId): void {
    const selected = this.get(id)
    if (!selected) throw new ReferenceError('Attempted to select a task that does not exist.')

    for (const task of this.tasks) if (task.selectedInWindow === onWindow) task.selectedInWindow = null
    selected.selectedInWindow = onWindow
    if (onWindow !== this.windowId) return

    this.#onShow(selected.tabs)
    if (!emit) return
    this.emit('task-selected', id)
    const tabId = selected.tabs.getSelected()
    if (tabId !== null) this.emit('tab-selected', tabId, id)
  }

  /** Closes a task with its tabs and gives the place where it stood, or false. */
  destroy(id: string, emit = true): number | false {
    const index = this.getIndex(id)
    const task = this.tasks[index]
    if (!task) return false

    if (emit) {
      task.tabs.forEach(tab => {
        this.emit('tab-destroyed', tab.id, id)
      })
      this.emit('task-destroyed', id)
    }
    this.tasks.splice(index, 1)
    return index
  }

  /** Of all tasks: they tell of visits as the history does. */
  forgetClosedTabs(since: number, addresses?: readonly string[], emit = true): void {
    for (const { tabHistory } of this.tasks) tabHistory.forgetSince(since, addresses)
    if (emit) this.emit('closed-tabs-forgotten', since, addresses)
  }

  /** Takes away every task without telling the listeners. */
  clear(): void {
    for (const { id } of this.tasks) this.journal?.(['task-destroyed', id])
    this.tasks.length = 0
  }

  getLastActivity(id: string): number {
    return Math.max(0, ...(this.get(id)?.tabs.tabs.map(tab => tab.lastActivity) ?? []))
  }

  /** A task that the user neither opened nor collapsed collapses when it was not used for a week. */
  isCollapsed(id: string): boolean {
    return this.get(id)?.collapsed ?? this.now() - this.getLastActivity(id) > COLLAPSE_AGE
  }

  /** The newest task that is empty, without a name and shown by no window: it can be used as a new one. */
  findUnused(): TaskRecord | undefined {
    const isUnused = ({ tabs, name, selectedInWindow }: TaskRecord) =>
      tabs.isEmpty() && !name && selectedInWindow === null
    return this.byLastUse(isUnused)[0]
  }

  /** The task used last comes first. */
  byLastUse(isMeant: (task: TaskRecord) => boolean = () => true): TaskRecord[] {
    return this.tasks
      .filter(task => isMeant(task))
      .sort((one, other) => this.getLastActivity(other.id) - this.getLastActivity(one.id))
  }

  getLength(): number {
    return this.tasks.length
  }

  map<Result>(transform: (task: TaskRecord, index: number) => Result): Result[] {
    return this.tasks.map((task, index) => transform(task, index))
  }

  forEach(visit: (task: TaskRecord, index: number) => void): void {
    this.tasks.forEach((task, index) => {
      visit(task, index)
    })
  }

  indexOf(task: TaskRecord): number {
    return this.tasks.indexOf(task)
  }

  slice(start?: number, end?: number): TaskRecord[] {
    return this.tasks.slice(start, end)
  }

  /** Arranges the tasks of this window: other windows keep their order. */
  splice(start: number, deleteCount: number, ...tasks: TaskRecord[]): TaskRecord[] {
    return this.tasks.splice(start, deleteCount, ...tasks)
  }

  filter(condition: (task: TaskRecord, index: number) => boolean): TaskRecord[] {
    return this.tasks.filter((task, index) => condition(task, index))
  }

  find(condition: (task: TaskRecord, index: number, tasks: TaskRecord[]) => boolean): TaskRecord | undefined {
    return this.tasks.find((task, index) => condition(task, index, this.tasks))
  }
}
