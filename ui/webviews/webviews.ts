import { historySteps } from '../../ext/history/steps.ts'
import { throttle } from '../../ext/timing.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import {
  type PageMembers,
  TAB_PARTITION,
  type ViewBounds,
  type ViewEventMap,
} from '../../messages/tabs/pages.ts'
import type { MessageBoxOptions } from '../../messages/windows/windows.ts'
import { placeAt } from '../elements/placeAt.ts'
import { tasks } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { urlParser } from '../util/urlParser.ts'
import { platformType, windowState } from '../util/windowState.ts'

export interface ViewEvents extends ViewEventMap {
  /** The page left the window's page area, for another one or behind an overlay. */
  'view-hidden': []
  'view-shown': []
  /** The user goes back or forward to this address. */
  'history-step': [url: string]
  /** The page stands beside the selected tab's. Without bounds: no page does any more. */
  'view-beside': [bounds: ViewBounds | undefined]
}

type Listener = { event: string; fn: (tabId: string, ...args: never[]) => void }
type IPCListener = {
  name: string
  fn: (tabId: string, data: unknown, frameId: number, frameURL: string) => void
}
type Margins = [top: number, right: number, bottom: number, left: number]

const TOOLBAR_HEIGHT = 44
const TAB_STRIP_HEIGHT = 40
/** What a window without a system frame keeps free above its tabs, to be moved by. */
const DRAG_STRIP_HEIGHT = 12
/** The picture stays until the page surely covers it. */
const PICTURE_LINGERS = 400

const listeners: Listener[] = []
const ipcListeners: IPCListener[] = []
const areaListeners: (() => void)[] = []
const margins: Margins = [0, 0, 0, 0]
const fullScreenTabs = new Set<string>()
const placeholderReasons: string[] = []
const placeholder = document.getElementById('webview-placeholder') as HTMLImageElement
const hasSeparateTitlebar = settings.get('useSeparateTitlebar') === true

let wasFullScreen = false

/** The tab's own record, in whichever task it is. */
export const tabRecord = (id: string | null): TabRecord | undefined =>
  id === null ? undefined : tasks.getTaskContainingTab(id)?.tabs.get(id)

export function updateTab(id: string, change: Partial<TabRecord>): void {
  tasks.getTaskContainingTab(id)?.tabs.update(id, change)
}

/**
 * The window's only way to the pages of its tabs. The pages live outside of this one and lie above it: whatever is to
 * be drawn over them asks for the placeholder first.
 */
export const webviews = {
  /** The tab whose page this window shows. */
  selectedId: null as string | null,
  /** Narrows the page area to one pane while two pages stand side by side. */
  boundsFilter: null as ((bounds: ViewBounds) => ViewBounds | undefined) | null,
  /** Tabs whose pages stand still until the user has answered them, each with what gives its question the keyboard. */
  waitingTabs: new Map<string, () => void>(),

  /** Whether an element of the window, such as the focused one, stands for a tab's page. */
  isPage: (target: unknown): target is HTMLElement => corvellaWindow.isPage(target),

  hasViewForTab: (id: string): boolean => tabRecord(id)?.hasWebContents === true,

  isFullScreen: (id: string): boolean => fullScreenTabs.has(id),

  bindEvent<Name extends keyof ViewEvents>(
    event: Name,
    fn: (tabId: string, ...args: ViewEvents[Name]) => void,
  ): void {
    listeners.push({ event, fn: fn as Listener['fn'] })
  },

  unbindEvent<Name extends keyof ViewEvents>(
    event: Name,
    fn: (tabId: string, ...args: ViewEvents[Name]) => void,
  ): void {
    for (let index = listeners.length - 1; index >= 0; index--) {
      const listener = listeners[index]
      if (listener?.event === event && listener.fn === fn) listeners.splice(index, 1)
    }
  },

  emitEvent<Name extends keyof ViewEvents>(event: Name, tabId: string, args: ViewEvents[Name]): void {
    // The page may have gone while its event travelled. Keys are the window's all the same.
    if (!webviews.hasViewForTab(tabId) && event !== 'before-input-event') return
    for (const listener of [...listeners]) {
      if (listener.event !== event) continue
      try {
        listener.fn(tabId, ...(args as never[]))
      } catch (error) {
        console.error(error)
      }
    }
  },

  /**
   * Hears the scripts that run beside a tab's page. Unless a message is declared with `fromInternal`, what they say comes
   * from the web: check it.
   */
  bindIPC(name: string, fn: IPCListener['fn']): void {
    ipcListeners.push({ name, fn })
  },

  /** Keeps pixels free around the page area, for docked panels. */
  adjustMargin(deltas: number[]): void {
    deltas.forEach((delta, side) => {
      margins[side]! += delta
    })
    webviews.resize()
  },

  getViewBounds(): ViewBounds {
    if (webviews.selectedId !== null && fullScreenTabs.has(webviews.selectedId)) {
      return { x: 0, y: 0, width: innerWidth, height: innerHeight }
    }
    const area = webviews.getPageArea()
    return webviews.boundsFilter?.(area) ?? area
  },

  /** What bars and panels leave free. */
  getPageArea(): ViewBounds {
    const { isMaximized, isFullScreen } = windowState
    const hasDragStrip = !hasSeparateTitlebar && platformType !== 'mac' && !isMaximized && !isFullScreen
    const above = TAB_STRIP_HEIGHT + TOOLBAR_HEIGHT + (hasDragStrip ? DRAG_STRIP_HEIGHT : 0)
    const [top, right, bottom, left] = margins
    return {
      x: Math.round(left),
      y: Math.round(top) + above,
      width: innerWidth - Math.round(left + right),
      height: innerHeight - Math.round(top + bottom) - above,
    }
  },

  /** Makes the page of a tab, or takes over one that another page opened. */
  add(tabId: string, existingViewId?: string): void {
    const tab = tabRecord(tabId)
    if (!tab) return
    const typed = tab.url || (tab.private ? 'zuli://newtab' : '')
    const url = typed && !existingViewId ? urlParser.parse(typed) : undefined
    ipc.send('createView', {
      id: tabId,
      existingViewId,
      partition: tab.private ? tabId : TAB_PARTITION,
      bounds: webviews.getViewBounds(),
      url,
      isGuess: url !== undefined && urlParser.isGuess(url),
      scrollPosition: tab.scrollPosition,
    })
    if (tab.muted) webviews.call(tabId, 'setAudioMuted', true)
    updateTab(tabId, { hasWebContents: true })
  },

  setSelected(tabId: string, { focus = true } = {}): void {
    if (webviews.selectedId !== null) webviews.emitEvent('view-hidden', webviews.selectedId, [])
    webviews.selectedId = tabId
    ipc.send('tabSelected', tabId)
    if (!webviews.hasViewForTab(tabId)) webviews.add(tabId)
    if (placeholderReasons.length > 0) {
      webviews.requestPlaceholder()
      return
    }
    showPage(tabId, focus && isInFront() && !webviews.isKeyboardKept())
  },

  update(tabId: string, url: string): void {
    const address = urlParser.parse(url)
    updateTab(tabId, { url: address })
    ipc.send('loadURLInView', { id: tabId, url: address, isGuess: urlParser.isGuess(address) })
  },

  /** Ends the tab's page; the tab itself stays. */
  destroy(tabId: string): void {
    forgetPage(tabId)
    ipc.send('destroyView', tabId)
  },

  /** Whether the user gives up the unsaved work in tabs that they close at once. */
  mayClose: (tabs: readonly TabRecord[]): Promise<boolean> =>
    ipc.invoke(
      'mayCloseTabs',
      tabs.map(({ id }) => id),
    ),

  /** Ends the page of a tab that the user closes. One with unsaved work stays, and gives what to ask them first. */
  close(tabId: string): Promise<MessageBoxOptions | undefined> {
    forgetPage(tabId)
    return ipc.invoke('closeView', tabId)
  },

  /** Hides the page behind its last picture for as long as anybody holds a reason. */
  requestPlaceholder(reason?: string): void {
    if (reason && !placeholderReasons.includes(reason)) placeholderReasons.push(reason)
    if (placeholderReasons.length === 0) return
    const tab = tabRecord(webviews.selectedId)
    if (tab?.previewImage) showPicture(tab.previewImage)
    else if (tab?.url) webviews.captureCurrentTab({ forceCapture: true })
    else placeholder.hidden = true
    const takesKeyboard = isInFront()
    // The picture appears before the page goes.
    setTimeout(() => {
      if (placeholderReasons.length === 0) return
      ipc.send('hideCurrentView', { takesKeyboard })
      if (webviews.selectedId !== null) webviews.emitEvent('view-hidden', webviews.selectedId, [])
    })
  },

  hidePlaceholder(reason: string): void {
    const index = placeholderReasons.indexOf(reason)
    if (index !== -1) placeholderReasons.splice(index, 1)
    if (placeholderReasons.length > 0) return
    const id = webviews.selectedId
    if (id !== null && webviews.hasViewForTab(id)) showPage(id, !needsKeyboard())
    setTimeout(() => {
      if (placeholderReasons.length === 0) placeholder.hidden = true
    }, PICTURE_LINGERS)
  },

  /** Takes the small picture that stands for the page while it is covered. */
  async captureCurrentTab({ forceCapture = false } = {}): Promise<void> {
    const id = webviews.selectedId
    const tab = tabRecord(id)
    if (id === null || !tab || tab.private || (placeholderReasons.length > 0 && !forceCapture)) return
    const previewImage = await ipc.invoke('getCapture', {
      id,
      width: Math.round(innerWidth / 10),
      height: Math.round(innerHeight / 10),
    })
    if (!previewImage) return
    updateTab(id, { previewImage })
    if (id === webviews.selectedId && placeholderReasons.length > 0) showPicture(previewImage)
  },

  get placeholderRequests(): readonly string[] {
    return placeholderReasons
  },

  /** While something other than the user works in the tabs, the field in which they type may ask to keep the keyboard. */
  isKeyboardKept: (): boolean =>
    !isForUser && focusHolder()?.closest('[data-keeps-keyboard]') instanceof Element,

  /** Runs what the user has chosen: they leave such a field themselves. */
  runForUser(run: () => void): void {
    isForUser = true
    try {
      run()
    } finally {
      isForUser = false
    }
  },

  /** The field of the window for which the user's next key is meant. */
  typingField(): HTMLElement | undefined {
    const field = focusHolder()?.closest<HTMLElement>('input, textarea')
    return field?.checkVisibility() ? field : undefined
  },

  focus(): void {
    const id = webviews.selectedId
    if (id === null) return
    const focusQuestion = webviews.waitingTabs.get(id)
    if (focusQuestion) focusQuestion()
    else ipc.send('focusView', { id, asked: Date.now() })
  },

  /** What had the keyboard before a dialog or popover can be gone by its end. */
  focusUnlessTaken(): void {
    if (document.activeElement === document.body) webviews.focus()
  },

  /** For what stands in or beside the page area: it may have moved. */
  onPageAreaChange(listener: () => void): void {
    areaListeners.push(listener)
  },

  resize(): void {
    for (const listener of areaListeners) listener()
    if (webviews.selectedId === null) return
    ipc.send('setBounds', { id: webviews.selectedId, bounds: webviews.getViewBounds() })
  },

  /** Calls a member of a tab's page and waits for its answer; fails when the page is gone. */
  callAsync<Name extends keyof PageMembers>(
    tabId: string,
    method: Name,
    ...args: Parameters<PageMembers[Name]>
  ): Promise<ReturnType<PageMembers[Name]>> {
    return ipc.invoke('callViewMethod', { id: tabId, method, args }) as Promise<ReturnType<PageMembers[Name]>>
  },

  /** The same for calls whose failure makes no difference: the page may be gone. */
  call<Name extends keyof PageMembers>(
    tabId: string,
    method: Name,
    ...args: Parameters<PageMembers[Name]>
  ): void {
    webviews.callAsync(tabId, method, ...args).catch(swallow)
  },

  getNavigationHistory: (tabId: string) => ipc.invoke('getNavigationHistory', tabId),

  /** Goes back to the page that the user saw before, which can still be there. */
  async goBackIgnoringRedirects(tabId: string): Promise<void> {
    if (!(await step(tabId, historySteps.back))) webviews.call(tabId, 'stay')
  },

  goForward: (tabId: string): void => void step(tabId, historySteps.forward).catch(swallow),
}

function forgetPage(tabId: string): void {
  webviews.emitEvent('view-hidden', tabId, [])
  if (webviews.hasViewForTab(tabId)) updateTab(tabId, { hasWebContents: false })
  fullScreenTabs.delete(tabId)
  if (webviews.selectedId === tabId) webviews.selectedId = null
}

/** The keyboard may be free, and still belong to a question of the page. */
function showPage(id: string, isKeyboardFree: boolean): void {
  const takesKeyboard = isKeyboardFree && !webviews.waitingTabs.has(id)
  ipc.send('setView', {
    id,
    bounds: webviews.getViewBounds(),
    focusAsked: takesKeyboard ? Date.now() : undefined,
  })
  webviews.emitEvent('view-shown', id, [])
}

/** False when there is no page to go to. */
async function step(tabId: string, offsetIn: typeof historySteps.back): Promise<boolean> {
  const history = await webviews.getNavigationHistory(tabId)
  const offset = history ? offsetIn(history) : 0
  const entry = history?.entries[history.activeIndex + offset]
  if (offset === 0 || !entry) return false
  webviews.emitEvent('history-step', tabId, [entry.url])
  await webviews.callAsync(tabId, 'goToOffset', offset)
  return true
}

/**
 * A window behind another comes to the front when it takes the keyboard. The main process can't always tell: when the
 * page goes that had the keyboard there last, the engine claims that the window has it now.
 */
const isInFront = () => document.body.classList.contains('focused')

/** In the address editor, a menu or a dialog the user needs the keyboard: the page must not take it then. */
const needsKeyboard = () =>
  document.activeElement?.closest('input, textarea, dialog, .menu-layer, .popover') instanceof Element

let isForUser = false

/** Unlike `activeElement`, this stays while a page borrows the keyboard for the program's own input. */
let focused: Element | undefined
addEventListener('focusin', ({ target }) => {
  focused = target instanceof Element ? target : undefined
})
addEventListener('focusout', () => {
  focused = undefined
})
const focusHolder = () => focused ?? document.activeElement

function showPicture(picture: string): void {
  placeAt(placeholder, webviews.getViewBounds())
  placeholder.src = picture
  placeholder.hidden = false
}

ipc.on('view-event', ({ tabId, event, args }) => webviews.emitEvent(event, tabId, args as never))

ipc.on('view-ipc', ({ id, name, data, frameId, frameURL }) => {
  if (!webviews.hasViewForTab(id)) return
  for (const listener of ipcListeners) if (listener.name === name) listener.fn(id, data, frameId, frameURL)
})

windowState.onChange(() => {
  if (wasFullScreen && !windowState.isFullScreen) {
    // The engine leaves the pages in their full screen.
    for (const tabId of fullScreenTabs) webviews.call(tabId, 'executeJavaScript', 'document.exitFullscreen()')
  }
  wasFullScreen = windowState.isFullScreen
  webviews.resize()
})

webviews.bindEvent('enter-html-full-screen', tabId => {
  fullScreenTabs.add(tabId)
  webviews.resize()
})
webviews.bindEvent('leave-html-full-screen', tabId => {
  fullScreenTabs.delete(tabId)
  webviews.resize()
})
// As long as it is on, the engine lets nothing else have the keyboard.
webviews.bindEvent('view-hidden', tabId => {
  if (fullScreenTabs.has(tabId)) document.exitFullscreen().catch(swallow)
})

ipc.on('windowFocus', () => {
  if (placeholderReasons.length === 0 && !needsKeyboard()) webviews.focus()
})

addEventListener(
  'resize',
  throttle(() => {
    if (placeholderReasons.length === 0) webviews.resize()
  }, 75),
)
