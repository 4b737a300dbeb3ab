import type { SavedTab, TabRecord, TabUpdate } from '../../messages/tabState.ts'
import { getRandomId } from './randomId.ts'
import type { AddTabOptions } from './taskEvents.ts'
import type { TaskList, TaskRecord } from './taskList.ts'

/**
 * The tabs of a task, in order. Pinned tabs stand together at the left end; `splice` alone does not see to that, its
 * callers use `normalizePinned` afterwards.
 *
 * With `emit` false an operation raises no event, and other windows don't learn of it.
 */
export class TabList {
  /** What describes the running page and is not saved. */
  static readonly temporaryProperties: readonly string[] = [
    'hasAudio',
    'previewImage',
    'loaded',
    'hasWebContents',
  ] satisfies Exclude<keyof TabRecord, keyof SavedTab>[]

  readonly tabs: TabRecord[]
  readonly parentTaskList: TaskList

  constructor(tabs: TabRecord[] | undefined, parentTaskList: TaskList) {
    this.tabs = tabs ?? []
    this.parentTaskList = parentTaskList
  }

  add(tab: Partial<TabRecord> = {}, options: AddTabOptions = {}, emit = true): string {
    const { task } = this
    const record: TabRecord = {
      url: tab.url ?? '',
      title: tab.title ?? '',
      id: String(tab.id || getRandomId()),
      lastActivity: tab.lastActivity ?? this.parentTaskList.now(),
      secure: tab.secure,
      private: tab.private ?? false,
      readerable: tab.readerable ?? false,
      themeColor: tab.themeColor,
      backgroundColor: tab.backgroundColor,
      scrollPosition: tab.scrollPosition ?? 0,
      selected: tab.selected ?? false,
      muted: tab.muted ?? false,
      loaded: tab.loaded ?? false,
      hasAudio: false,
      previewImage: '',
      isFileView: false,
      hasWebContents: false,
      pinned: tab.pinned === true,
    }

    const place = options.at ?? (options.atEnd ? this.tabs.length : (this.getSelectedIndex() ?? 0) + 1)
    const pinnedCount = this.pinnedCount()
    const index = record.pinned ? Math.min(place, pinnedCount) : Math.max(place, pinnedCount)
    this.tabs.splice(index, 0, record)
    // Another window may have reopened it: only there was it taken from the closed ones.
    task.tabHistory.forget(record.id)

    if (emit) this.parentTaskList.emit('tab-added', record.id, record, options, task.id)
    return record.id
  }

  update(id: string, data: Partial<Omit<TabRecord, 'id'>>, emit = true): void {
    const tab = this.tabs.find(tab => tab.id === id)
    if (!tab) throw new ReferenceError('Attempted to update a tab that does not exist.')

    const set = (...update: TabUpdate) => {
      const [key, value] = update
      Object.assign(tab, { [key]: value })
      if (emit) this.parentTaskList.emit('tab-updated', id, ...update, this.task.id)
    }
    for (const [key, value] of Object.entries(data)) {
      if (value === undefined) throw new ReferenceError(`Key ${key} is undefined.`)
      set(...([key, value] as TabUpdate))
      if (key === 'url') set('scrollPosition', 0)
    }
  }

  /** Closes a tab and gives the place where it stood, or false. */
  destroy(id: string, emit = true): number | false {
    const index = this.getIndex(id)
    const tab = this.tabs[index]
    if (!tab) return false

    const { task } = this
    task.tabHistory.push(this.toPermanentState(tab))
    this.tabs.splice(index, 1)
    if (emit) this.parentTaskList.emit('tab-destroyed', id, task.id)
    return index
  }

  /** Gives copies: changing them changes nothing here. */
  get(): TabRecord[]
  get(id: string): TabRecord | undefined
  get(id?: string): TabRecord[] | TabRecord | undefined {
    if (id === undefined) return this.tabs.map(tab => ({ ...tab }))
    const tab = this.tabs.find(tab => tab.id === id)
    return tab && { ...tab }
  }

  /** Copies too. The tab used last comes first. */
  byLastUse(): TabRecord[] {
    return this.get().sort((one, other) => other.lastActivity - one.lastActivity)
  }

  has(id: string): boolean {
    return this.getIndex(id) !== -1
  }

  getIndex(id: string): number {
    return this.tabs.findIndex(tab => tab.id === id)
  }

  getSelected(): string | null {
    return this.tabs.find(tab => tab.selected)?.id ?? null
  }

  getSelectedIndex(): number | null {
    const index = this.tabs.findIndex(tab => tab.selected)
    return index === -1 ? null : index
  }

  /** Gives the record itself. A change in it that no operation makes is lost when another window changes something. */
  getAtIndex(index: number): TabRecord | undefined {
    return this.tabs[index]
  }

  setSelected(id: string, emit = true, time = this.parentTaskList.now()): void {
    if (!this.has(id)) throw new ReferenceError('Attempted to select a tab that does not exist.')

    for (const tab of this.tabs) {
      if (tab.id !== id && !tab.selected) continue
      tab.selected = tab.id === id
      tab.lastActivity = time
    }
    if (emit) this.parentTaskList.emit('tab-selected', id, this.task.id)
  }

  /** Exchanges a tab with the one `offset` places away, unless that would part the pinned tabs. */
  moveBy(id: string, offset: number): void {
    const index = this.getIndex(id)
    const tab = this.tabs[index]
    const neighbour = this.tabs[index + offset]
    if (!tab || !neighbour || !tab.pinned !== !neighbour.pinned) return

    this.splice(index, 1, neighbour)
    this.splice(index + offset, 1, tab)
  }

  count(): number {
    return this.tabs.length
  }

  pinnedCount(): number {
    return this.tabs.filter(tab => tab.pinned).length
  }

  /** Moves the tab to the border between the pinned and the other tabs; false when there is no such tab. */
  setPinned(id: string, pinned: boolean): boolean {
    const index = this.getIndex(id)
    const tab = this.tabs[index]
    if (!tab) return false
    if (!tab.pinned === !pinned) return true

    this.update(id, { pinned })
    this.splice(index, 1)
    this.splice(this.pinnedCount(), 0, tab)
    return true
  }

  /** Puts the pinned tabs back in front; true when that moved a tab. */
  normalizePinned(emit = true): boolean {
    const isSorted = this.tabs.every(
      (tab, index) => index === 0 || !tab.pinned || this.tabs[index - 1]?.pinned,
    )
    if (isSorted) return false

    const sorted = [...this.tabs.filter(tab => tab.pinned), ...this.tabs.filter(tab => !tab.pinned)]
    if (emit) this.splice(0, sorted.length, ...sorted)
    else this.spliceNoEmit(0, sorted.length, ...sorted)
    return true
  }

  /** True also for a single tab without an address. */
  isEmpty(): boolean {
    return this.tabs.length === 0 || (this.tabs.length === 1 && this.tabs[0]?.url === '')
  }

  forEach(visit: (tab: TabRecord, index: number) => void): void {
    this.tabs.forEach((tab, index) => {
      visit(tab, index)
    })
  }

  splice(start: number, deleteCount: number, ...tabs: TabRecord[]): TabRecord[] {
    this.parentTaskList.emit('tab-splice', this.task.id, start, deleteCount, ...tabs)
    return this.spliceNoEmit(start, deleteCount, ...tabs)
  }

  spliceNoEmit(start: number, deleteCount: number, ...tabs: TabRecord[]): TabRecord[] {
    return this.tabs.splice(start, deleteCount, ...tabs)
  }

  toPermanentState(tab: TabRecord): SavedTab {
    const permanent = Object.entries(tab).filter(([key]) => !TabList.temporaryProperties.includes(key))
    return Object.fromEntries(permanent) as unknown as SavedTab
  }

  getStringifyableState(): SavedTab[] {
    return this.tabs.map(tab => this.toPermanentState(tab))
  }

  private get task(): TaskRecord {
    const task = this.parentTaskList.find(task => task.tabs === this)
    if (!task) throw new Error('These tabs belong to no open task.')
    return task
  }
}
