import type Sortable from 'sortablejs'
import { l } from '../../localization/index.ts'
import { barFocus } from '../navbar/barFocus.ts'
import { tabBar } from '../navbar/tabBar.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { isMouseWheel } from '../navbar/tabSwipe.ts'
import { neighbours } from '../neighbours.ts'
import { keyboardNavigationHelper } from '../searchbar/keyboardNavigationHelper.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import type { TaskRecord } from '../tabState/taskList.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { moveTabs } from '../tabs/moveTab.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc } from '../util/ipc.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { focusMode } from '../windows/focusMode.ts'
import { keybindings } from '../windows/keybindings.ts'
import { makeTabsSortable, makeTasksSortable, selectWithClicks } from './dragging.ts'
import { rememberPlace } from './focusedPlace.ts'
import { closeTask, createTaskContainer, pendingDeletions, undoDeletion } from './taskOverlayBuilder.ts'
import { showMatches } from './taskSearch.ts'

const CONTEXT = 'taskOverlay'
/** A little longer than it takes the overlay to fade. */
const EMPTIED_AFTER = 250
/** For so long whoever types at once has only the address bar, which many tasks would hold up. */
const NEW_TASK_SHOWN_AFTER = 150
/** As long as the user gets to see where the new task stands. */
const NEW_TASK_SHOWN_FOR = 600
const MIN_SWIPE = 30
const MAX_SIDEWAYS = 10

const element = (id: string) => document.getElementById(id) as HTMLElement
const overlayElement = element('task-overlay')
const taskArea = element('task-area')
const addTaskButton = element('add-task')
const taskButton = element('switch-task-button')
const searchInput = element('task-search-input') as HTMLInputElement

const tabItems = () => [...overlayElement.querySelectorAll<HTMLElement>('.task-tab-item')]
const searchText = () => searchInput.value.trim().toLowerCase()

let isShown = false
let sortableInstances: Sortable[] = []

/** All tasks with their tabs, over the whole window. */
export const taskOverlay = {
  show(): void {
    if (focusMode.refuses()) return
    webviews.requestPlaceholder(CONTEXT)
    document.body.classList.add('task-overlay-is-shown')
    document.body.dataset.context = CONTEXT
    searchInput.value = ''
    isShown = true
    taskButton.classList.add('active')
    taskOverlay.render()
    overlayElement.hidden = false
    overlayElement.scrollTop = 0
    const shown = tabItems().find(item => item.dataset.tab === tabs.getSelected())
    shown?.classList.add('fakefocus')
    focusMarkedItem()
    // It would give the page the keyboard if it still had it.
    tabEditor.hide()
  },

  render(): void {
    for (const sortable of sortableInstances) sortable.destroy()
    taskArea.replaceChildren(...tasks.map((task, index) => createTaskContainer(task, index, callbacks)))
    const tabLists = taskArea.querySelectorAll<HTMLElement>('.task-tabs-container')
    sortableInstances = [
      makeTasksSortable(taskArea, placeTask),
      ...[addTaskButton, ...tabLists].map(list => makeTabsSortable(list, { onDrop: placeTabs })),
    ]
    if (searchText()) showMatches(taskArea, searchText())
  },

  hide(): void {
    if (!isShown) return
    isShown = false
    if (overlayElement.contains(document.activeElement)) (document.activeElement as HTMLElement).blur()
    overlayElement.hidden = true
    setTimeout(() => isShown || taskArea.replaceChildren(), EMPTIED_AFTER)
    document.body.classList.remove('task-overlay-is-shown')
    delete document.body.dataset.context
    pendingDeletions.closeAll()
    const task = tasks.getSelected()
    if (task) browserUI.switchToTask(task.id)
    taskButton.classList.remove('active')
    // The page is there for whatever the user has left the overlay for, and leaves it the keyboard.
    queueMicrotask(() => isShown || webviews.hidePlaceholder(CONTEXT))
  },

  /** Brings back the task that was deleted last; false when none is waiting. */
  undoDeletion(): boolean {
    const taskId = pendingDeletions.last
    if (taskId !== undefined) undoDeletion(taskId)
    return taskId !== undefined
  },

  toggle(): void {
    if (isShown) taskOverlay.hide()
    else taskOverlay.show()
  },

  initialize(): void {
    initializeSearch()
    selectWithClicks()
    keyboardNavigationHelper.addToGroup(CONTEXT, overlayElement)
    // A task that goes takes the focus with it, and the keys would reach no list any more.
    document.body.addEventListener('keydown', event => {
      if (isShown && event.target === document.body) keyboardNavigationHelper.handleKeypress(CONTEXT, event)
    })
    bindShortcuts()

    taskButton.addEventListener('click', taskOverlay.toggle)
    barFocus.leaveWithPage(taskButton)
    addTaskButton.querySelector('span')!.textContent = l('newTask')
    addTaskButton.addEventListener('click', () => {
      browserUI.addTask()
      taskOverlay.hide()
    })
    element('task-overlay-navbar').addEventListener('click', taskOverlay.hide)
    tabBar.navBar.addEventListener('wheel', showBySwipe, { passive: true })

    // A page that begins to show takes the keyboard, and loses it when it is hidden a moment later.
    addEventListener('focus', () => {
      setTimeout(() => {
        if (isShown && document.activeElement === document.body) focusMarkedItem()
      })
    })

    tasks.on('state-sync-change', redraw)
    tasks.on('task-selected', redraw)
    commandBus.handle('addTask', addTaskFromMenu)
  },
}

const focusMarkedItem = () => overlayElement.querySelector<HTMLElement>('.fakefocus')?.focus()

const callbacks = {
  tabSelect(item: HTMLElement): void {
    const tabId = item.dataset.tab ?? ''
    const task = tasks.getTaskContainingTab(tabId)
    if (!task) return
    browserUI.takeTask(task, () => {
      browserUI.switchToTab(tabId)
      taskOverlay.hide()
    })
  },
  tabDelete: deleteTabFromOverlay,
}

/** Follows changes that were not made here, without taking anything out of the user's hands. */
function redraw(): void {
  // A drop draws everything anew in any case.
  if (!isShown || document.querySelector('.overlay-drag-copy')) return
  tabEditor.hide()
  const restorePlace = rememberPlace(overlayElement)
  taskOverlay.render()
  restorePlace()
}

function addTaskFromMenu(): void {
  if (focusMode.refuses()) return
  browserUI.addTask()
  const added = tasks.getSelected()
  let timer: ReturnType<typeof setTimeout> | undefined
  const leave = () => {
    clearTimeout(timer)
    removeEventListener('keydown', leave, true)
    taskOverlay.hide()
  }
  const show = () => {
    // What the page before still got is in the address bar without a key.
    if (tasks.getSelected() !== added || tabEditor.input.value) return leave()
    taskOverlay.show()
    timer = setTimeout(leave, NEW_TASK_SHOWN_FOR)
  }
  // Whoever types already has seen enough, and means the address bar.
  addEventListener('keydown', leave, true)
  if (isShown) show()
  else timer = setTimeout(show, NEW_TASK_SHOWN_AFTER)
}

/** The caller takes the item away, unless the tab stays. */
async function deleteTabFromOverlay(item: HTMLElement): Promise<boolean> {
  const tabId = item.dataset.tab ?? ''
  const tab = tabRecord(tabId)
  if (tab && !(await webviews.mayClose([tab]))) return false
  const task = tasks.getTaskContainingTab(tabId)
  if (!task) return true
  const hadFocus = item === document.activeElement || item.classList.contains('fakefocus')
  const next = hadFocus ? neighbourOf(item) : undefined
  browserUI.destroyTab(tabId, { isAsked: false })
  if (task.tabs.count() === 0) closeTask(task.id)
  if (document.activeElement === searchInput) showMatches(taskArea, searchText())
  else next?.focus()
  return true
}

/** The tab after it or before it, of its own task if there is one. */
function neighbourOf(item: HTMLElement): HTMLElement | undefined {
  const isInSight = (other: HTMLElement) => other === item || other.checkVisibility()
  const all = tabItems().filter(isInSight)
  const siblings = all.filter(other => other.parentElement === item.parentElement)
  for (const items of [siblings, all]) {
    const index = items.indexOf(item)
    const neighbour = items[index + 1] ?? items[index - 1]
    if (neighbour) return neighbour
  }
  return undefined
}

/** This window's order alone: the others keep theirs. */
function placeTask(container: HTMLElement): void {
  const index = tasks.getIndex(container.dataset.task ?? '')
  // It can have been closed while it was in the air.
  if (index !== -1) tasks.splice([...taskArea.children].indexOf(container), 0, ...tasks.splice(index, 1))
  taskOverlay.render()
}

/** Another window would load their pages anew. */
const mayJoin = async (ids: string[], { selectedInWindow: windowId }: TaskRecord): Promise<boolean> =>
  windowId === null || ipc.invoke('mayMoveTabsTo', { ids, windowId })

async function placeTabs(items: HTMLElement[], dropped: HTMLElement, list: HTMLElement): Promise<void> {
  const tabIds = items.flatMap(({ dataset: { tab } }) => (tab && tabRecord(tab) ? tab : []))
  if (list === addTaskButton) {
    dropped.remove()
    const shown = tasks.getSelected()
    if (tabIds.length > 0) moveTabs(tabIds, tasks.add({}, shown && tasks.getIndex(shown.id) + 1), null)
  } else {
    const before = [...list.children].slice(0, [...list.children].indexOf(dropped)) as HTMLElement[]
    const anchor = before.findLast(item => !items.includes(item))
    const target = tasks.get(list.dataset.task ?? '')
    if (target && (await mayJoin(tabIds, target))) moveTabs(tabIds, target.id, anchor?.dataset.tab ?? null)
  }
  tabBar.updateAll()
  if (isShown) taskOverlay.render()
}

function initializeSearch(): void {
  searchInput.placeholder = `${l('tasksSearchTabs')} (T)`
  searchInput.addEventListener('input', () => {
    if (searchText()) showMatches(taskArea, searchText())
    else taskOverlay.render()
  })
  searchInput.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing) return
    overlayElement
      .querySelector<HTMLElement>('.task-container:not(.deleting) .task-tab-item:not([hidden])')
      ?.click()
  })
  searchInput.parentElement?.addEventListener('click', event => {
    event.stopPropagation()
    searchInput.focus()
  })
  overlayElement.addEventListener('keyup', event => {
    if (event.key.toLowerCase() === 't' && !document.activeElement?.matches('input')) searchInput.focus()
  })
}

function bindShortcuts(): void {
  const everywhere = { contexts: ['default', CONTEXT] }
  keybindings.defineShortcut('toggleTasks', taskOverlay.toggle, everywhere)
  keybindings.defineShortcut('addTask', addTaskFromMenu, everywhere)
  keybindings.defineShortcut({ keys: 'esc' }, taskOverlay.hide, { contexts: [CONTEXT] })
  const closeTab = async () => {
    const item = overlayElement.querySelector<HTMLElement>('.fakefocus') ?? document.activeElement
    if (!(item instanceof HTMLElement) || !item.dataset.tab) return
    if (await deleteTabFromOverlay(item)) item.remove()
  }
  keybindings.defineShortcut('closeTab', closeTab, { contexts: [CONTEXT] })
}

/** A mouse wheel moves the tabs of the strip. */
function showBySwipe(event: WheelEvent): void {
  const { altKey, ctrlKey, metaKey, shiftKey, deltaX, deltaY } = event
  if (altKey || ctrlKey || metaKey || shiftKey || isMouseWheel(event)) return
  if (deltaY < -MIN_SWIPE && deltaX < MAX_SIDEWAYS) taskOverlay.show()
}

neighbours.taskOverlay = taskOverlay
