import { isRightToLeft } from '../../localization/index.ts'
import type { TabPair } from '../../messages/splitView.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import { tabBar } from '../navbar/tabBar.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { isNewTab } from '../navbar/tabElement.ts'
import { neighbours } from '../neighbours.ts'
import { type SelectedURL, searchbar } from '../searchbar/searchbar.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import type { TaskRecord } from '../tabState/taskList.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { settings } from '../util/settings/settings.ts'
import { createTurns } from '../util/turns.ts'
import { urlParser } from '../util/urlParser.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { closingQuestions } from '../windows/closingQuestions.ts'
import { focusMode } from '../windows/focusMode.ts'
import { statistics } from '../windows/statistics.ts'
import { windowTitle } from '../windows/windowTitle.ts'

interface AddTabOptions {
  /** Opens the address editor on the tab. */
  enterEditMode?: boolean
  openInBackground?: boolean
}

const showsNewTabPage = (isShown: boolean) => document.body.classList.toggle('is-ntp', isShown)

/** An empty tab makes way for one with an address, and for the private tab that the user asked for in its place. */
function replacesSelected(added: TabRecord): boolean {
  const selected = tabRecord(tabs.getSelected())
  if (!selected || selected.id === added.id || selected.url) return false
  return added.url !== '' || (added.private && !selected.private)
}

/** Every way in which the interface opens, closes, moves and shows tabs and tasks. */
export const browserUI = {
  addTask(options?: AddTabOptions): void {
    const shown = tasks.getSelected()
    const position = shown ? tasks.getIndex(shown.id) + 1 : undefined
    tasks.setSelected(tasks.add({}, position))
    tabBar.updateAll()
    browserUI.addTab(undefined, options)
  },

  /** Shows a tab that is in the shown task's list already; without one it makes an empty tab. */
  addTab(
    tabId: string = tabs.add(),
    { enterEditMode = true, openInBackground = false }: AddTabOptions = {},
  ): void {
    const added = tabs.get(tabId)
    const selected = tabs.getSelected()
    if (!openInBackground && added && selected && replacesSelected(added)) browserUI.destroyTab(selected)

    tabBar.addTab(tabId)
    webviews.add(tabId)
    if (openInBackground) {
      tabBar.getTab(tabId)?.scrollIntoView()
      return
    }
    browserUI.switchToTab(tabId, { focusWebview: !enterEditMode, editsEmptyTab: false })
    if (enterEditMode) tabEditor.show(tabId)
  },

  /** Opens the same page once more, beside the selected tab. */
  duplicateTab(id: string): void {
    const tab = tabs.get(id)
    if (!tab || focusMode.refuses()) return
    const copy = tabs.add({ ...tab, id: undefined, selected: false })
    ipc.send('tabs:copy-history', { from: id, to: copy })
    browserUI.addTab(copy, { enterEditMode: false })
  },

  destroyTask(id: string): void {
    for (const tab of tasks.get(id)?.tabs.get() ?? []) webviews.destroy(tab.id)
    tasks.destroy(id)
  },

  destroyTab(id: string, { isAsked = true } = {}): void {
    tabBar.removeTab(id)
    const task = tasks.getTaskContainingTab(id)
    const tab = task?.tabs.get(id)
    if (!task || !tab) return
    // The page goes first: afterwards no record says that it is there.
    if (isAsked) closePage(tab, task)
    else webviews.destroy(id)
    task.tabs.destroy(id)
  },

  closeTask(id: string): void {
    const wasShown = tasks.getSelected()?.id === id
    browserUI.destroyTask(id)
    if (!wasShown) return
    // A task that another window shows is not pulled away from it.
    const [newest] = tasks.byLastUse(task => task.selectedInWindow === null)
    if (newest) browserUI.switchToTask(newest.id)
    else browserUI.addTask()
  },

  /** With `isAsked` a page with unsaved work goes only once the user has agreed. */
  closeTab(id: string, options?: { isAsked: boolean }): void {
    if (focusMode.refuses()) return
    if (!tabs.has(id)) {
      closeHiddenTab(id, options)
      return
    }
    if (id !== tabs.getSelected()) {
      browserUI.destroyTab(id, options)
      return
    }
    const index = tabs.getIndex(id)
    const beside = tabs.get(neighbours.splitView?.beside(id) ?? '')
    const next = beside ?? tabs.getAtIndex(index - 1) ?? tabs.getAtIndex(index + 1)
    browserUI.destroyTab(id, options)
    if (next) browserUI.switchToTab(next.id)
    else browserUI.addTab()
  },

  switchToTask(id: string): void {
    tasks.setSelected(id)
    tabBar.updateAll()
    const shown = tabs.getSelected() ?? tabs.byLastUse()[0]?.id
    if (shown === undefined) browserUI.addTab()
    else browserUI.switchToTab(shown)
    windowTitle.update()
  },

  switchToTab(id: string, { focusWebview = true, editsEmptyTab = true } = {}): void {
    tabEditor.leaveTab(id)
    tabs.setSelected(id)
    tabBar.setActiveTab(id)
    const isEmpty = !tabs.get(id)?.url
    const isBehindTasks = document.body.dataset.context !== undefined
    const isEdited = (editsEmptyTab && isEmpty) || tabEditor.hasUnfinished(id)
    const opensEditor = isEdited && !isBehindTasks && !webviews.isKeyboardKept()
    webviews.setSelected(id, { focus: focusWebview && !opensEditor })
    // Closing the editor gives the keyboard to the page, which would take the first letters typed for an empty tab.
    if (focusWebview && !opensEditor) tabEditor.hide()
    showsNewTabPage(isEmpty)
    if (opensEditor) tabEditor.resume(id)
  },

  /** The user has chosen a task. Of its pages, those in another window may have unsaved work, about which they decide. */
  takeTask(task: TaskRecord, onTaken = () => {}): void {
    const take = () =>
      webviews.runForUser(() => {
        if (task.id !== tasks.getSelected()?.id) browserUI.switchToTask(task.id)
        onTaken()
      })
    const isOnlyWindow = tasks.filter(({ selectedInWindow }) => selectedInWindow !== null).length === 1
    if (isOnlyWindow || task.id === tasks.getSelected()?.id) take()
    else {
      const ids = task.tabs.get().map(({ id: tabId }) => tabId)
      ipc
        .invoke('mayMoveTabsTo', { ids, windowId: tasks.windowId })
        .then(mayMove => mayMove && take(), swallow)
    }
  },

  /** The user has chosen a tab, of whichever task. */
  goToTab(id: string): void {
    const task = tasks.getTaskContainingTab(id)
    if (task) browserUI.takeTask(task, () => browserUI.switchToTab(id))
  },

  moveTabLeft(id = tabs.getSelected()): void {
    if (id === null) return
    tabs.moveBy(id, isRightToLeft() ? 1 : -1)
    tabBar.updateAll()
  },

  moveTabRight(id = tabs.getSelected()): void {
    if (id === null) return
    tabs.moveBy(id, isRightToLeft() ? -1 : 1)
    tabBar.updateAll()
  },

  initialize(): void {
    tasks.on('task-updated', (...[id, key]) => {
      if (key === 'name' && id === tasks.getSelected()?.id) windowTitle.update()
    })
    tasks.on('tab-selected', windowTitle.update)
    tasks.on('tab-updated', (...[id, key]) => {
      if (key === 'title') windowTitle.update()
      if (key === 'url' && id === tabs.getSelected()) showsNewTabPage(!tabs.get(id)?.url)
    })
    webviews.bindEvent('did-create-popup', adoptPopup)
    ipc.on('end-private-tabs', tabIds => {
      for (const id of tabIds) {
        const task = tasks.getTaskContainingTab(id)
        browserUI.destroyTab(id)
        if (task?.tabs.count() === 0) browserUI.destroyTask(task.id)
      }
      tasks.emit('state-sync-change')
    })
    webviews.bindEvent('close-requested', browserUI.closeTab)
    ipc.on('showAskingTab', id => {
      if (tabs.has(id) && id !== tabs.getSelected()) browserUI.switchToTab(id)
    })
    ipc.on('awaitAddress', tabId => {
      const tab = tabs.get(tabId)
      if (tab && isNewTab(tab) && tabId === tabs.getSelected() && !webviews.typingField())
        tabEditor.show(tabId)
    })
    searchbar.events.on('url-selected', openSelectedURL)
    tabBar.events.on('tab-selected', id => browserUI.switchToTab(id))
    tabBar.events.on('tab-closed', browserUI.closeTab)
  },
}

const questionsInTurn = createTurns()

interface Place {
  /** The tabs that stood before it. */
  before: Set<string>
  /** It was in a split view. */
  pair?: TabPair | null
}

/** The closed tabs that may still come back. Several can be closed at once. */
const leaving = new Map<string, Place>()

function placeOf(id: string, task: TaskRecord): Place {
  const ids = task.tabs.get().map(tab => tab.id)
  const alsoLeaving = [...leaving].filter(([, { before }]) => !before.has(id)).map(([other]) => other)
  // The first of a pair that leaves has ended the split view.
  const pairs = [neighbours.splitView?.pair(), ...[...leaving.values()].map(({ pair }) => pair)]
  return {
    before: new Set([...ids.slice(0, ids.indexOf(id)), ...alsoLeaving]),
    pair: pairs.find(pair => pair?.a === id || pair?.b === id),
  }
}

/** With unsaved work the tab comes back, so that the user sees what they are asked about. */
async function closePage(tab: TabRecord, task: TaskRecord): Promise<void> {
  const place = placeOf(tab.id, task)
  leaving.set(tab.id, place)
  const question = await webviews.close(tab.id).catch(swallow)
  if (!question) {
    leaving.delete(tab.id)
    return
  }
  questionsInTurn(async () => {
    await closingQuestions.allAnswered()
    leaving.delete(tab.id)
    if (tasks.getTaskContainingTab(tab.id)) return
    const selected = tabs.getSelected() ?? ''
    bringBack(tab, task.id, place)
    // The dialog would give the keyboard back to the other page of a split view.
    if (webviews.isPage(document.activeElement)) document.activeElement.blur()
    if ((await closingQuestions.ask(question)) !== 0) return
    browserUI.goToTab(selected)
    browserUI.closeTab(tab.id, { isAsked: false })
  })
}

function bringBack(tab: TabRecord, taskId: string, { before, pair }: Place): void {
  neighbours.taskOverlay?.hide()
  tabEditor.leaveTab(tab.id)
  const task = tasks.get(taskId) ?? tasks.getSelected()
  if (!task) return
  browserUI.takeTask(task, () => {
    const at = task.tabs.get().findLastIndex(({ id }) => before.has(id)) + 1
    task.tabs.add({ ...tab, selected: false }, { at })
    // An empty tab makes way for it, but not with what the user has begun to type there.
    const openInBackground = tabEditor.hasUnfinished(tabs.getSelected() ?? '')
    browserUI.addTab(tab.id, { enterEditMode: false, openInBackground })
    if (openInBackground) browserUI.switchToTab(tab.id)
    if (pair && !neighbours.splitView?.pair()) neighbours.splitView?.open(pair.a, pair.b)
  })
}

/** A page of another task can close itself too; the task is left with an empty tab rather than none. */
function closeHiddenTab(id: string, options?: { isAsked: boolean }): void {
  const task = tasks.getTaskContainingTab(id)
  browserUI.destroyTab(id, options)
  if (task?.tabs.count() === 0) task.tabs.add()
}

function adoptPopup(openerId: string, popupId: string, url: string, isForeground: boolean): void {
  const tabId = tabs.add({ url, private: tabRecord(openerId)?.private })
  // It may come at any time, and must not catch what the user is typing.
  const isTyping = webviews.typingField() !== undefined && !webviews.isKeyboardKept()
  const openInBackground = isTyping || (!isForeground && settings.get('openTabsInForeground') !== true)
  tabBar.addTab(tabId)
  webviews.add(tabId, popupId)
  if (openInBackground) tabBar.getTab(tabId)?.scrollIntoView()
  else browserUI.switchToTab(tabId)
}

/** Opens an address that the user chose in one of the interface's lists. */
function openSelectedURL({ url, background, inNewTab }: SelectedURL): void {
  const search = searchEngine.getSearch(urlParser.parse(url))
  if (search) statistics.incrementValue(`searchCounts.${search.engine}`)
  const selected = tabs.getSelected()
  if (!background) tabEditor.finish()
  if (background || inNewTab || selected === null) {
    const tabId = tabs.add({ url, private: tabRecord(selected)?.private })
    browserUI.addTab(tabId, { enterEditMode: false, openInBackground: background })
    return
  }
  webviews.update(selected, url)
  tabEditor.hide()
}
