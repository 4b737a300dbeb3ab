import { tabEditor } from '../navbar/tabEditor.ts'
import { neighbours } from '../neighbours.ts'
import { onSelectedTab, tabs, tasks } from '../tabState/tabState.ts'
import { browserParity } from '../tabs/browserParity.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { copyLink } from '../util/clipboard.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'
import { platformType } from '../util/windowState.ts'
import { webviews } from '../webviews/webviews.ts'
import { unlessFocused } from '../windows/focusMode.ts'
import { keybindings, type NamedAction } from '../windows/keybindings.ts'
import { receiveTypedAhead } from '../windows/typedAhead.ts'
import { developmentKeys } from './developmentKeys.ts'
import { menuRenderer } from './menuRenderer.ts'

function selectTabAt(index: number): void {
  const tab = tabs.getAtIndex(index)
  if (tab) browserUI.switchToTab(tab.id)
}

/** From the last tab on to the first. */
function switchTab(by: 1 | -1): void {
  const selected = tabs.getSelected()
  if (selected !== null) selectTabAt((tabs.getIndex(selected) + by + tabs.count()) % tabs.count())
}

const openTasks = () => tasks.filter(task => !tasks.isCollapsed(task.id))

function selectTaskAt(index: number): void {
  const task = openTasks().at(index)
  if (task) browserUI.takeTask(task)
}

function switchTask(by: 1 | -1): void {
  const all = openTasks()
  const index = all.findIndex(task => task.id === tasks.getSelected()?.id)
  if (index === -1) selectTaskAt(by === 1 ? 0 : -1)
  else selectTaskAt((index + by + all.length) % all.length)
}

/** Or the task that was deleted last, as long as it can be had back. */
function restoreTab(): void {
  if (neighbours.taskOverlay?.undoDeletion()) return
  neighbours.taskOverlay?.hide()
  const closed = tasks.getSelected()?.tabHistory.pop()
  if (closed) browserUI.addTab(tabs.add(closed), { enterEditMode: false })
}

function closeTab(tabId: string): void {
  if (tabs.get(tabId)?.pinned) browserParity.pinnedCloseBlocked()
  else browserUI.closeTab(tabId)
}

async function closeAllTabs(): Promise<void> {
  const closed = tabs.get().filter(tab => !tab.pinned)
  if (!(await webviews.mayClose(closed))) return
  // The one closed last is the first to come back.
  for (const { id } of closed.toReversed()) if (tabs.has(id)) browserUI.destroyTab(id, { isAsked: false })
  browserUI.addTab(tabs.add({}, { atEnd: true }))
}

function addToFavorites(tabId: string): Promise<void> | undefined {
  tabEditor.show(tabId, undefined, false)
  return tabEditor.star && neighbours.bookmarkStar?.press(tabEditor.star)
}

function copyPageURL(tabId: string): void {
  const url = urlParser.getSourceURL(tabs.get(tabId)?.url ?? '')
  if (url) copyLink(url)
}

/** Without a page to go back to, the address stays in the bar, to be mended or tried again. */
async function stop(tabId: string, address: string): Promise<void> {
  await webviews.callAsync(tabId, 'stop')
  const { entries = [] } = (await webviews.getNavigationHistory(tabId)) ?? {}
  const isEmpty = entries.every(({ url }) => urlParser.getSourceURL(url) === 'zuli://newtab')
  if (!isEmpty || tabId !== tabs.getSelected() || webviews.typingField()) return
  tabEditor.show(tabId, urlParser.getSourceURL(address))
  tabEditor.input.select()
}

/** Stopping a page that has loaded would break off what its scripts are asking for. */
function stopLoading(tabId: string): void {
  const isBusyElsewhere =
    webviews.placeholderRequests.length > 0 || document.activeElement?.matches('input') === true
  const tab = tabs.get(tabId)
  if (tab?.loaded === false && !isBusyElsewhere) stop(tabId, tab.url).catch(swallow)
}

/** Leaves whatever is open over the page, and gives the keyboard back to it. */
function leave(): void {
  onSelectedTab(stopLoading)()
  tabEditor.hide()
  // A page that has the keyboard keeps it: asking once more could take it from whatever the next key opens.
  if (document.hasFocus()) webviews.focus()
}

/** The new page is there to be read, not its address. */
const leaveEditor = (reload: (tabId: string) => void) =>
  onSelectedTab(tabId => {
    tabEditor.hide()
    reload(tabId)
  })

const actions: Partial<Record<NamedAction, () => unknown>> = {
  quitZuli: () => ipc.send('quit'),
  addTab: menuRenderer.addTab,
  addPrivateTab: menuRenderer.addPrivateTab,
  addWindow: menuRenderer.addWindow,
  duplicateTab: onSelectedTab(browserUI.duplicateTab),
  enterEditMode: menuRenderer.openEditor,
  runShortcut: onSelectedTab(tabId => tabEditor.show(tabId, '!')),
  moveTabLeft: () => browserUI.moveTabLeft(),
  moveTabRight: () => browserUI.moveTabRight(),
  addToFavorites: onSelectedTab(addToFavorites),
  showBookmarks: menuRenderer.showBookmarks,
  showHistory: menuRenderer.showHistory,
  gotoLastTab: () => selectTabAt(tabs.count() - 1),
  gotoFirstTab: () => selectTabAt(0),
  goBack: menuRenderer.goBack,
  goForward: menuRenderer.goForward,
  switchToPreviousTab: () => switchTab(-1),
  switchToNextTab: () => switchTab(1),
  switchToNextTask: unlessFocused(() => switchTask(1)),
  switchToPreviousTask: unlessFocused(() => switchTask(-1)),
  closeAllTabs: unlessFocused(closeAllTabs),
  closeWindow: () => ipc.send('close'),
  reload: leaveEditor(browserParity.reload),
  reloadIgnoringCache: leaveEditor(browserParity.hardReload),
  viewPageSource: onSelectedTab(browserParity.viewSource),
  copyPageURL: onSelectedTab(copyPageURL),

  saveCurrentPage: menuRenderer.saveCurrentPage,
  print: menuRenderer.print,
  findInPage: menuRenderer.findInPage,
  zoomIn: menuRenderer.zoomIn,
  zoomOut: menuRenderer.zoomOut,
  zoomReset: menuRenderer.zoomReset,
  openSettings: menuRenderer.openSettings,
  toggleFullScreen: menuRenderer.toggleFullScreen,
  inspectPage: menuRenderer.inspectPage,
}

/** Tabs by number, and tasks with more keys held. */
function bindDigits(): void {
  for (let position = 1; position <= 9; position++) {
    const tabKeys = `mod+${position}`
    const isTaken = keybindings.combinationsOf('switchToNextTab').includes(tabKeys)
    if (position < 9 && !isTaken)
      keybindings.defineShortcut({ keys: tabKeys }, () => selectTabAt(position - 1))
    keybindings.defineShortcut(
      { keys: `shift+option+mod+${position}` },
      unlessFocused(() => selectTaskAt(position - 1)),
    )
  }
}

/** The keys of these names, and the buttons at a mouse's side, which pages report as those keys. */
function bindBackAndForward(): void {
  // On a Mac they move the cursor by a word.
  if (platformType !== 'mac') {
    keybindings.defineShortcut('historyBack', menuRenderer.goBack)
    keybindings.defineShortcut('historyForward', menuRenderer.goForward)
  }
  keybindings.defineShortcut({ keys: 'browserback' }, menuRenderer.goBack)
  keybindings.defineShortcut({ keys: 'browserforward' }, menuRenderer.goForward)
  addEventListener('mouseup', event => {
    const go = [menuRenderer.goBack, menuRenderer.goForward][event.button - 3]
    if (!go) return
    event.preventDefault()
    if (!document.querySelector('dialog:modal')) go()
  })
}

function bindDevelopmentKeys(): void {
  for (const [message, keys] of Object.entries(developmentKeys)) {
    if (keys) keybindings.defineShortcut({ keys }, () => ipc.send(message as keyof typeof developmentKeys))
  }
}

/**
 * Until the first page of a tab is there, nothing has the keyboard. The user who presses Tab means the page's fields,
 * and an Enter after it must not press a button of the window.
 */
function holdTabKey(event: KeyboardEvent): void {
  const tab = tabs.get(tabs.getSelected() ?? '')
  const isAwaited = tab?.loaded === false && tab.url !== '' && document.activeElement === document.body
  if (event.key === 'Tab' && isAwaited) event.preventDefault()
}

/** These end a window whatever it shows. */
const ENDING = ['quitZuli', 'closeWindow'] as const

/** The browser's own shortcuts. Those of other features are bound by their modules. */
export const defaultKeybindings = {
  initialize(): void {
    for (const [action, run] of Object.entries(actions)) {
      keybindings.defineShortcut(action as NamedAction, () => run())
    }
    for (const action of ENDING) keybindings.defineInDialog(action, '*', () => actions[action]?.())
    // While the task overlay is shown it has a use of its own for these keys.
    keybindings.defineShortcut('closeTab', onSelectedTab(closeTab), { contexts: ['default'] })
    keybindings.defineShortcut('restoreTab', unlessFocused(restoreTab), {
      contexts: ['default', 'taskOverlay'],
    })
    keybindings.defineShortcut({ keys: 'esc' }, leave, { contexts: ['default'] })
    addEventListener('keydown', holdTabKey)
    bindDigits()
    bindBackAndForward()
    bindDevelopmentKeys()
    receiveTypedAhead()
    ipc.on('reloadTab', onSelectedTab(browserParity.reload))
  },
}
