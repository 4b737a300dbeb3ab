import { readIdleMinutes } from '../../ext/settings/sleepingTabs.ts'
import type { AwakeReason, SleepGuard } from '../../messages/sleepingTabs.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import { icon } from '../elements/icon.ts'
import { toast } from '../elements/toast.ts'
import { tabBar } from '../navbar/tabBar.ts'
import { splitView } from '../splitView/splitView.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { describe, type Feedback, type RunResult } from './feedback.ts'

export interface RunOptions {
  /** Also tabs that were used a moment ago. */
  ignoreAge?: boolean
  onlyIds?: readonly string[]
  /** Does nothing unless this window is the one that puts tabs to sleep by the clock. */
  requireLeader?: boolean
}

const MINUTE = 60_000
const SWEEP_INTERVAL = MINUTE
const PAGE_ANSWER_LIMIT = 3000
const CLOSED_DELAY = 500

let isRunning = false

/**
 * Tabs that nobody has looked at for a while give their pages back. They keep their place, and wake when they are
 * selected.
 */
export const sleepingTabs = {
  /** The rules that need no question to the page. */
  staticReason(
    tab: TabRecord | undefined,
    protectedIds: readonly string[] = [],
    selectedId = tabs.getSelected(),
  ): AwakeReason | undefined {
    if (!tab) return 'gone'
    if (!tab.hasWebContents) return 'already asleep'
    if (/^(?:$|zuli:\/\/|about:|chrome)/.test(tab.url)) return 'internal page'
    if (tab.private) return 'private tab'
    if (tab.pinned) return 'pinned tab'
    if (tab.hasAudio) return 'playing audio'
    if (tab.id === selectedId || protectedIds.includes(tab.id)) return 'on screen'
    return splitView.isPane(tab.id) ? 'split view pane' : undefined
  },

  async run({ ignoreAge = false, onlyIds, requireLeader = false }: RunOptions = {}): Promise<RunResult> {
    const result: RunResult = { slept: [], kept: new Map() }
    if (isRunning) return { ...result, isRefused: true }
    isRunning = true
    try {
      const guard = await ipc.invoke('tabs:sleep-guard').catch(swallow)
      if (!guard || (requireLeader && !guard.leader)) return result
      const idleTime = readIdleMinutes(settings.get('sleepTabsMinutes')) * MINUTE
      const usedSince = ignoreAge ? Number.POSITIVE_INFINITY : Date.now() - idleTime
      for (const id of onlyIds?.filter(tabRecord) ?? allTabIds()) {
        const reason = await tryToSleep(id, guard, usedSince)
        if (reason) result.kept.set(id, reason)
        else result.slept.push(id)
      }
      return result
    } finally {
      isRunning = false
    }
  },

  canSleepNow: (tabId: string): boolean => sleepingTabs.staticReason(tabRecord(tabId)) === undefined,

  /** Tells the user what became of a run over one tab or several. */
  report(result: RunResult, isSingle: boolean): Feedback {
    const feedback = describe(result, isSingle)
    toast(feedback.text, feedback.error)
    return feedback
  },

  async sleepTabWithFeedback(tabId: string): Promise<Feedback> {
    return sleepingTabs.report(await sleepingTabs.run({ ignoreAge: true, onlyIds: [tabId] }), true)
  },

  async sleepOthersWithFeedback(): Promise<Feedback> {
    return sleepingTabs.report(await sleepingTabs.run({ ignoreAge: true }), false)
  },

  initialize(): void {
    tasks.on('tab-updated', (...[tabId, key]) => {
      if (key === 'hasWebContents' || key === 'url') markTab(tabId)
    })
    tasks.on('tab-selected', markAllTabs)
    tasks.on('state-sync-change', markAllTabs)
    tabBar.events.on('tab-created', markTab)
    reportClosedTabs()
    commandBus.handle('sleep-other-tabs', sleepingTabs.sleepOthersWithFeedback)
    setInterval(sweep, SWEEP_INTERVAL)
  },
}

const allTabIds = (): string[] => tasks.slice().flatMap(task => task.tabs.get().map(tab => tab.id))

/** What the windows have selected, also behind an overlay that hides the page at the moment. */
const shownTabIds = (): string[] =>
  tasks.filter(task => task.selectedInWindow !== null).flatMap(task => task.tabs.getSelected() ?? [])

async function sweep(): Promise<void> {
  if (settings.get('sleepTabsEnabled') !== false) await sleepingTabs.run({ requireLeader: true })
}

async function tryToSleep(
  id: string,
  { protectedIds }: SleepGuard,
  usedSince: number,
): Promise<AwakeReason | undefined> {
  const tab = tabRecord(id)
  const reason = sleepingTabs.staticReason(tab, [...protectedIds, ...shownTabIds()])
  if (reason || !tab) return reason
  if (!(tab.lastActivity < usedSince)) return 'recently used'
  return (await reasonOfPage(id)) ?? endPage(id)
}

/** Whether the page answers "no" in time: whatever else happens is taken for a "yes". */
async function denies(answer: Promise<boolean>): Promise<boolean> {
  const limit = new Promise<boolean>(resolve => setTimeout(resolve, PAGE_ANSWER_LIMIT, true))
  return (await Promise.race([answer, limit]).catch(() => true)) === false
}

async function reasonOfPage(id: string): Promise<AwakeReason | undefined> {
  if (!(await denies(webviews.callAsync(id, 'isLoading')))) return 'loading'
  if (!(await denies(webviews.callAsync(id, 'isDevToolsOpened')))) return 'DevTools open'
  if (!(await denies(ipc.invoke('tabs:has-unsaved-input', id)))) return 'unsaved input'
  return undefined
}

async function endPage(id: string): Promise<AwakeReason | undefined> {
  const permission = await ipc.invoke('tabs:sleep-prepare', id).catch(swallow)
  if (!permission?.ok) return permission?.reason ?? 'error'
  if (sleepingTabs.staticReason(tabRecord(id), shownTabIds())) return 'selected meanwhile'
  webviews.destroy(id)
  return undefined
}

function markTab(tabId: string, element = tabBar.getTab(tabId)): void {
  const tab = tabs.get(tabId)
  if (!element || !tab) return
  const isAsleep = !tab.hasWebContents && tab.url !== '' && !tab.selected
  element.classList.toggle('corv-sleeping', isAsleep)
  if (!isAsleep || element.querySelector('.corv-sleep-icon')) return
  const badge = icon('carbon:asleep')
  badge.classList.add('corv-sleep-icon')
  badge.ariaHidden = null
  badge.role = 'img'
  badge.title = 'Sleeping to save memory: click to wake'
  badge.ariaLabel = badge.title
  element.querySelector('.title-container')?.before(badge)
}

function markAllTabs(): void {
  for (const [tabId, element] of tabBar.tabElementMap) markTab(tabId, element)
}

/** The main process keeps nothing of a closed tab but what it can go back to, for as long as it can be reopened. */
function reportClosedTabs(): void {
  let closed: string[] = []
  tasks.on('tab-destroyed', tabId => {
    if (closed.push(tabId) > 1) return
    setTimeout(() => {
      ipc.send('tabs:closed', closed)
      closed = []
      const known = tasks.slice().flatMap(({ tabs, tabHistory }) => [...tabs.get(), ...tabHistory.stack])
      ipc.send(
        'tabs:keep-histories',
        known.map(tab => tab.id),
      )
    }, CLOSED_DELAY)
  })
}
