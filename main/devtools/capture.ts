import { filterEntries } from '../../ext/devtools/entries.ts'
import type { LogAnswer, LogFilters } from '../../messages/devtools.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { settings } from '../settings/settings.ts'
import { getView } from '../tabs/viewManager.ts'
import { touch } from './liveUpdates.ts'
import { TabLog } from './tabLog.ts'

/** From so many logs on, that of a sleeping tab makes room for a new one. */
const LOG_CAP = 100

interface PageState {
  capturing: boolean
  stopped: string
  /** Follows the setting. */
  switchCapture(): void
}

/** By tab, as a tab outlives its pages. A private one has none. */
export const tabLogs = new Map<string, TabLog>()
const states = new Map<PageView | undefined, PageState>()

export const captureEnabled = (): boolean => settings.get('devNetworkCapture') !== false
export const tabCapturing = (tabId: string): boolean => states.get(getView(tabId))?.capturing ?? false
export const validTab = (tabId: string): boolean => getView(tabId) !== undefined || tabLogs.has(tabId)

const capturableUrl = (url: string) => /^(https?|file):/i.test(url)

function getLog(tabId: string): TabLog {
  const known = tabLogs.get(tabId)
  if (known) return known
  const unused = tabLogs.size >= LOG_CAP && [...tabLogs.keys()].find(id => !getView(id))
  if (unused) tabLogs.delete(unused)
  const log: TabLog = new TabLog(entry => touch(tabId, log.docId, entry))
  tabLogs.set(tabId, log)
  return log
}

/** The engine tells of requests from the page's birth on: when a load begins, its own request has already left. */
export function capturePage(tabId: string, page: PageView): void {
  if (page.isPrivate) return
  const log = getLog(tabId)
  const state: PageState = { capturing: false, stopped: '', switchCapture }

  function start(url: string, isLate: boolean): void {
    if (!captureEnabled() || !(state.capturing || capturableUrl(url))) return
    state.capturing = true
    if (isLate || log.since === null) log.since = Date.now()
    log.late = isLate
  }

  function switchCapture(): void {
    const isOn = captureEnabled()
    page.inspector.tellRequests(isOn)
    if (isOn && !state.capturing) start(page.url, true)
    if (isOn) return
    state.capturing = false
    log.endOpenRequests()
  }

  page.inspector.on('network', event => {
    if (event.kind === 'load') start(event.url, false)
    // A window that a page has opened comes to its tab with the first load under way.
    if (event.kind === 'committed' && !state.capturing) setImmediate(switchCapture)
    if (state.capturing || event.kind !== 'started') log.hear(event)
  })
  page.inspector.on('refused', reason => Object.assign(state, { capturing: false, stopped: reason }))
  page.on('console-messages', lines => log.hearConsole(lines))
  page.once('destroyed', () => {
    states.delete(page)
    page.inspector.removeAllListeners()
    log.endOpenRequests()
  })
  states.set(page, state)
  switchCapture()
}

export function followCaptureSetting(): void {
  settings.listen('devNetworkCapture', () => {
    for (const state of states.values()) state.switchCapture()
  })
}

export function logAnswer(tabId: string, filters: LogFilters): LogAnswer {
  const log = tabLogs.get(tabId)
  const isPrivate = getView(tabId)?.isPrivate ?? false
  const state = { capturing: tabCapturing(tabId), enabled: captureEnabled(), isPrivate }
  if (!log) return { ...state, since: null, late: false, docId: 0, entries: [] }
  const { since, late, docId, skipped, entries } = log
  const stopped = states.get(getView(tabId))?.stopped ?? ''
  return { ...state, stopped, since, late, docId, skipped, entries: filterEntries(entries, filters) }
}

export function clearLog(tabId: string): boolean {
  const log = tabLogs.get(tabId)
  if (!log) return false
  log.clear()
  touch(tabId, log.docId, 'reset')
  return true
}
