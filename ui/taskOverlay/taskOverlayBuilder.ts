import { insertMarkup } from '../../localization/bind.ts'
import { fill, l, userLanguage } from '../../localization/index.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { searchbarUtils } from '../searchbar/searchbarUtils.ts'
import { tasks } from '../tabState/tabState.ts'
import type { TaskRecord } from '../tabState/taskList.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { BROWSER_ICON, setPicture } from '../util/pictures.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { urlParser } from '../util/urlParser.ts'
import { webviews } from '../webviews/webviews.ts'
import { createPendingDeletions } from './pendingDeletions.ts'

export interface TabCallbacks {
  tabSelect(item: HTMLElement): void
  /** False if the tab stays. */
  tabDelete(item: HTMLElement): Promise<boolean>
}

/** A site's icon darker than this can't be seen on a dark ground; 255 is white. */
const faviconMinimumLuminance = 70
const RECENT = 5 * 24 * 60 * 60 * 1000
const MAX_TITLE_LENGTH = 40

const getTaskContainer = (taskId: string): HTMLElement | null =>
  document.querySelector(`.task-container[data-task="${CSS.escape(taskId)}"]`)

/** Closes a task that may be gone already. */
export function closeTask(taskId: string): void {
  getTaskContainer(taskId)?.remove()
  if (tasks.get(taskId)) browserUI.closeTask(taskId)
}

export const pendingDeletions = createPendingDeletions({
  fadeOut: taskId => getTaskContainer(taskId)?.classList.add('fades-out'),
  close: closeTask,
})

export function undoDeletion(taskId: string): void {
  pendingDeletions.undo(taskId)
  const container = getTaskContainer(taskId)
  container?.classList.remove('deleting', 'fades-out')
  container?.querySelector<HTMLElement>('.task-delete-button')?.focus()
}

function makeButton(className: string, name: IconName, title: string): HTMLButtonElement {
  const button = make('button', `${className} icon-button`, icon(name))
  button.type = 'button'
  button.tabIndex = -1
  button.title = title
  return button
}

const isDark = ({ favicon }: TabRecord): boolean =>
  favicon ? favicon.luminance < faviconMinimumLuminance : false

/** The current task is always drawn open. */
function drawCollapsed(container: HTMLElement, task: TaskRecord): void {
  const isCollapsed = tasks.isCollapsed(task.id)
  container.classList.toggle('collapsed', isCollapsed && task !== tasks.getSelected())
  const button = container.querySelector('.task-collapse-button')!
  button.ariaExpanded = String(!isCollapsed)
  button.replaceChildren(icon(isCollapsed ? 'carbon:chevron-right' : 'carbon:chevron-down'))
}

function toggleCollapsed(container: HTMLElement, task: TaskRecord): void {
  tasks.update(task.id, { collapsed: !tasks.isCollapsed(task.id) })
  drawCollapsed(container, task)
}

function collapseButton(container: HTMLElement, task: TaskRecord): HTMLButtonElement {
  const button = makeButton('task-collapse-button', 'carbon:chevron-down', 'Show or hide the tabs')
  button.ariaHasPopup = 'true'
  button.addEventListener('click', event => {
    event.stopPropagation()
    toggleCollapsed(container, task)
  })
  return button
}

function nameInputField(task: TaskRecord, position: number): HTMLInputElement {
  const defaultName = fill(l('defaultTaskName'), { '%n': position + 1 })
  const input = make('input', 'task-name')
  input.placeholder = defaultName
  input.value = task.name || defaultName
  input.spellcheck = false
  input.addEventListener('input', () => tasks.update(task.id, { name: input.value }))
  input.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing) return
    input.closest('.task-container')?.querySelector<HTMLElement>('.task-tab-item')?.focus()
  })
  input.addEventListener('focus', () => {
    // A click there is meant to open the task.
    if (input.closest('.collapsed')) input.blur()
    else input.select()
  })
  return input
}

function deleteButton(container: HTMLElement, task: TaskRecord): HTMLButtonElement {
  const button = makeButton('task-delete-button', 'carbon:trash-can', 'Delete task')
  button.addEventListener('click', async () => {
    if (task.tabs.isEmpty()) {
      closeTask(task.id)
      return
    }
    if (!(await webviews.mayClose(task.tabs.get()))) return
    container.classList.add('deleting')
    pendingDeletions.add(task.id)
    container.querySelector<HTMLElement>('.task-undo')?.focus()
  })
  return button
}

function deleteWarning(task: TaskRecord): HTMLElement {
  const warning = make('div', 'task-delete-warning')
  insertMarkup(warning, 'taskDeleteWarning')
  const undo = warning.querySelector('a')
  if (undo) Object.assign(undo, { className: 'task-undo', tabIndex: -1 })
  warning.addEventListener('click', event => {
    event.preventDefault()
    undoDeletion(task.id)
  })
  return warning
}

function actionContainer(container: HTMLElement, task: TaskRecord, position: number): HTMLElement {
  return make(
    'div',
    'task-action-container',
    collapseButton(container, task),
    nameInputField(task, position),
    deleteButton(container, task),
  )
}

/** Nothing for a task that was used in the last days. */
function getTaskRelativeDate(task: TaskRecord): string | null {
  const today = new Date().setHours(0, 0, 0, 0)
  const lastActivity = tasks.getLastActivity(task.id)
  if (lastActivity > today - RECENT) return null
  const format = new Intl.DateTimeFormat(userLanguage, { month: 'long', day: 'numeric', year: 'numeric' })
  return format.format(lastActivity)
}

/** A page's title as short as it can still be recognised. */
function getShortTitle(title: string): string {
  const { getRealTitle } = searchbarUtils
  const realTitle = getRealTitle(title)
  const isLong = realTitle.length > MAX_TITLE_LENGTH
  return getRealTitle(isLong ? `${realTitle.slice(0, MAX_TITLE_LENGTH)}...` : realTitle)
}

function faviconRow(tabs: readonly TabRecord[]): HTMLElement | undefined {
  const byAddress = new Map<string, TabRecord>()
  for (const tab of tabs) {
    if (tab.favicon && !byAddress.has(tab.favicon.url)) byAddress.set(tab.favicon.url, tab)
  }
  if (byAddress.size === 0) return undefined
  const row = make('span', 'task-favicons')
  for (const [address, tab] of byAddress) {
    const image = make('img', isDark(tab) ? 'dark-favicon' : '')
    image.alt = ''
    image.addEventListener('error', () => image.remove())
    setPicture(image, address)
    row.append(image)
  }
  return row
}

function infoContainer(task: TaskRecord): HTMLElement {
  const tabs = task.tabs.byLastUse()
  const date = getTaskRelativeDate(task)
  const favicons = faviconRow(tabs)
  const row = make('div', 'task-info-container')
  if (date) row.append(make('span', 'task-date', date))
  row.append(make('span', 'task-last-tab-title', getShortTitle(tabs[0]?.title ?? '')))
  if (favicons) row.append(favicons)
  return row
}

/** A page of search results is known by what was searched. */
function describe(tab: TabRecord): { title: string; secondaryText: string } {
  const source = urlParser.getSourceURL(tab.url)
  const search = searchEngine.getSearch(source)
  if (search) return { title: search.search, secondaryText: search.engine }
  return { title: tab.title || l('newTabLabel'), secondaryText: urlParser.basicURL(source) }
}

function tabItem(tab: TabRecord, { tabSelect, tabDelete }: TabCallbacks): HTMLElement {
  const item = searchbarUtils.createItem({
    ...describe(tab),
    ...(tab.private
      ? { icon: 'carbon:view-off' }
      : { icon: 'carbon:document', iconImage: tab.favicon?.url ?? BROWSER_ICON }),
    classList: ['task-tab-item', ...(isDark(tab) ? ['has-dark-favicon'] : [])],
    delete: tabDelete,
    showDeleteButton: true,
    click: event => {
      // With these keys held a click picks the tab for a drag.
      if (!event.metaKey && !event.ctrlKey && !event.shiftKey) tabSelect(item)
    },
  })
  item.dataset.tab = tab.id
  return item
}

function tabContainer(task: TaskRecord, callbacks: TabCallbacks): HTMLElement {
  const items = task.tabs.get().map(tab => tabItem(tab, callbacks))
  const list = make('div', 'task-tabs-container', ...items)
  list.dataset.task = task.id
  return list
}

/** Draws a task with its tabs; `position` is its place among the tasks, from 0 on. */
export function createTaskContainer(
  task: TaskRecord,
  position: number,
  callbacks: TabCallbacks,
): HTMLElement {
  const container = make('section', 'task-container')
  container.dataset.task = task.id
  container.classList.toggle('selected', task === tasks.getSelected())
  container.classList.toggle('deleting', pendingDeletions.has(task.id))
  container.append(
    actionContainer(container, task, position),
    infoContainer(task),
    deleteWarning(task),
    tabContainer(task, callbacks),
  )
  drawCollapsed(container, task)
  container.addEventListener('click', () => {
    if (tasks.isCollapsed(task.id)) toggleCollapsed(container, task)
  })
  return container
}
