import { addressFor } from '../../../ext/history/steps.ts'
import { ABORTED } from '../../../messages/tabs/pageEvents.ts'
import { TAB_PARTITION } from '../../../messages/tabs/pages.ts'
import { swallow } from '../../../platform/debug.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { uiRequest } from '../../agent/uiRequest.ts'
import { getView } from '../../tabs/viewManager.ts'
import { windows } from '../../windows/windows.ts'
import { CrxError, type Extension, extensions } from '../extension.ts'
import { canSeeUrl } from './access.ts'
import { emitAll, emitEach, isHeard } from './events.ts'
import { trackWindow } from './windowList.ts'

/** A normal tab as extensions know it: by the id of its page. */
export interface Tab {
  readonly id: number
  readonly page: PageView
  win: NativeWindow
  opener?: number
  title: string
  favIconUrl: string
  isAudible: boolean
  lastAccessed: number
  /** Until `onCreated` has gone out; all other news of the tab waits for it. */
  announcing?: Promise<void>
}

interface Order {
  ids: number[]
  pinned: Set<number>
}

/** Extensions ask for tabs in bursts. */
const ORDER_LASTS = 400

export const tabs = new Map<number, Tab>()

const asked = new WeakMap<NativeWindow, { at: number; answer: Promise<void> }>()
const orders = new WeakMap<NativeWindow, Order>()
const lastActive = new WeakMap<NativeWindow, number>()
const leaveListeners: ((tabId: number) => void)[] = []

/** Told when a tab closes or goes to another document. */
export const onDocumentLeft = (listener: (tabId: number) => void): void => void leaveListeners.push(listener)

export function tabOrThrow(id: unknown): Tab {
  const tab = tabs.get(Number(id))
  if (!tab) throw new CrxError(`No tab with id: ${id}.`)
  return tab
}

/** Nothing while a private tab is selected. */
export function selectedTab(win: NativeWindow | undefined): Tab | undefined {
  const { selectedView, selectedTab: selected } = (win && windows.entryOf(win)?.state) ?? {}
  return tabs.get(getView(selectedView ?? selected ?? '')?.id ?? 0)
}

/** Only the window knows the order of its tabs. */
export function readOrder(win: NativeWindow): Promise<void> {
  const last = asked.get(win)
  if (last && Date.now() - last.at < ORDER_LASTS) return last.answer
  const answer = uiRequest(win, 'list-tabs', undefined)
    .catch(swallow)
    .then(listed => {
      const known = (listed ?? []).map(({ id, pinned }) => ({ id: getView(id)?.id ?? 0, pinned }))
      const ids = known.map(({ id }) => id).filter(id => tabs.has(id))
      orders.set(win, { ids, pinned: new Set(known.filter(({ pinned }) => pinned).map(({ id }) => id)) })
    })
  asked.set(win, { at: Date.now(), answer })
  return answer
}

/** Those of the task that it shows, then the others. */
export function tabsOf(win: NativeWindow): Tab[] {
  const shown = (orders.get(win)?.ids ?? []).flatMap(id => tabs.get(id) ?? []).filter(tab => tab.win === win)
  return [...new Set([...shown, ...[...tabs.values()].filter(tab => tab.win === win)])]
}

export const windowIdOf = ({ win }: Tab): number => (win.isClosed ? -1 : win.id)

/** By the order that the window told last. */
export function tabInfo(ext: Extension, tab: Tab) {
  const { id, page, win, title, favIconUrl } = tab
  const active = selectedTab(win) === tab
  const url = addressFor(page.url)
  const shown: { url?: string; title?: string; favIconUrl?: string } = canSeeUrl(ext, id, url)
    ? { url, title, ...(favIconUrl && { favIconUrl }) }
    : {}
  return {
    id,
    index: win.isClosed ? 0 : tabsOf(win).indexOf(tab),
    windowId: windowIdOf(tab),
    active,
    highlighted: active,
    selected: active,
    pinned: orders.get(win)?.pinned.has(id) ?? false,
    audible: tab.isAudible,
    discarded: false,
    autoDiscardable: true,
    frozen: false,
    incognito: false,
    mutedInfo: { muted: page.isAudioMuted },
    status: page.isLoading() ? 'loading' : 'complete',
    groupId: -1,
    lastAccessed: tab.lastAccessed,
    openerTabId: tab.opener,
    width: page.bounds.width,
    height: page.bounds.height,
    ...shown,
  }
}

export async function describeTab(ext: Extension, tab: Tab) {
  await readOrder(tab.win)
  return tabInfo(ext, tab)
}

export function whenAnnounced(tab: Tab, tell: () => void): void {
  if (tab.announcing) tab.announcing.then(tell)
  else tell()
}

export function tellUpdated(tab: Tab, change: Record<string, unknown>): void {
  const { url: _url, title: _title, favIconUrl: _icon, ...harmless } = change
  const about = String(change.url ?? addressFor(tab.page.url))
  whenAnnounced(tab, () =>
    emitEach('tabs.onUpdated', ext => {
      const seen = canSeeUrl(ext, tab.id, about) ? change : harmless
      return Object.keys(seen).length > 0 && [tab.id, seen, tabInfo(ext, tab)]
    }),
  )
}

export function leaveDocument(tab: Tab): void {
  Object.assign(tab, { title: '', favIconUrl: '' })
  for (const ext of extensions.values()) ext.activeTabs.delete(tab.id)
  for (const listener of leaveListeners) listener(tab.id)
}

function watchTab(tab: Tab): void {
  const { id, page } = tab
  function update(own: Partial<Tab>, change: Record<string, unknown> = own): void {
    Object.assign(tab, own)
    tellUpdated(tab, change)
  }
  // The page that tells of a failure comes by a load of its own, which is part of the one that has failed.
  let awaitsErrorPage = false
  const tellStatus = (status: string) => awaitsErrorPage || tellUpdated(tab, { status })
  page.on('did-start-loading', () => tellStatus('loading'))
  page.on('did-stop-loading', () => tellStatus('complete'))
  page.on('did-fail-load', (code, _reason, _url, isMainFrame) => {
    if (isMainFrame) awaitsErrorPage = code !== ABORTED
  })
  page.on('did-navigate', () => {
    awaitsErrorPage = false
  })
  page.on('page-title-updated', title => update({ title }))
  page.on('page-favicon-updated', ([favIconUrl = '']) => update({ favIconUrl }))
  page.on('media-started-playing', () => update({ isAudible: true }, { audible: true }))
  page.on('media-paused', () => update({ isAudible: false }, { audible: false }))
  page.once('destroyed', () => {
    tabs.delete(id)
    leaveDocument(tab)
    asked.delete(tab.win)
    emitAll('tabs.onRemoved', id, { windowId: windowIdOf(tab), isWindowClosing: tab.win.isClosing })
  })
}

function moveTab(tab: Tab, win: NativeWindow): void {
  const from = tab.win
  tab.win = win
  asked.delete(from)
  if (from.isClosed) return
  emitAll('tabs.onDetached', tab.id, { oldWindowId: from.id, oldPosition: 0 })
  emitAll('tabs.onAttached', tab.id, { newWindowId: win.id, newPosition: 0 })
}

/** The page of a private tab is never taken. */
export function addTab(page: PageView, win: NativeWindow): Tab | undefined {
  if (page.isDestroyed || page.partition !== TAB_PARTITION) return undefined
  trackWindow(win)
  asked.delete(win)
  const known = tabs.get(page.id)
  if (known) {
    if (known.win !== win) moveTab(known, win)
    return known
  }
  const tab: Tab = {
    id: page.id,
    page,
    win,
    title: page.title,
    favIconUrl: '',
    isAudible: false,
    lastAccessed: Date.now(),
  }
  tabs.set(tab.id, tab)
  watchTab(tab)
  if (isHeard('tabs.onCreated')) {
    tab.announcing = readOrder(win).then(() => {
      tab.announcing = undefined
      emitEach('tabs.onCreated', ext => tabs.has(tab.id) && [tabInfo(ext, tab)])
    })
  }
  return tab
}

export function selectTab(page: PageView, win: NativeWindow): void {
  const tab = addTab(page, win)
  const isNew = lastActive.get(win) !== page.id
  lastActive.set(win, page.id)
  if (!tab) return
  tab.lastAccessed = Date.now()
  if (!isNew) return
  const [tabId, windowId] = [tab.id, win.id]
  whenAnnounced(tab, () => {
    emitAll('tabs.onActivated', { tabId, windowId })
    emitAll('tabs.onHighlighted', { tabIds: [tabId], windowId })
    emitAll('tabs.onActiveChanged', tabId, { windowId })
    emitAll('tabs.onSelectionChanged', tabId, { windowId })
    emitAll('tabs.onHighlightChanged', { tabIds: [tabId], windowId })
  })
}
