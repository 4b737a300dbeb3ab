import { availableParallelism } from 'node:os'
import {
  type EndAnswer,
  type ProcessItem,
  type ProcessRow,
  type Snapshot,
  tabItemsOf,
} from '../../messages/taskManager.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { Occupant, ProcessPicture } from '../../platform/processes/processes.ts'
import { KEY_RE, keyOf, oneDecimal, rowOf } from './rows.ts'

/** Callers within this time share one sample. */
const SAMPLE_AGE = 1000
const MAX_LAST_SEEN = 3000

export interface ProcessSource {
  picture(): Promise<ProcessPicture>
  /** Nothing for what has no row of its own. */
  itemOf(occupant: Occupant): ProcessItem | undefined
  endPage(page: PageView): Promise<void>
  /** For a process without a page. */
  endExtension(row: ProcessRow): void
}

interface Sample {
  snapshot: Snapshot
  picture: ProcessPicture
}

export type Sampler = ReturnType<typeof createSampler>

/** Looks at the processes only when somebody asks. */
export function createSampler(source: ProcessSource, cores = availableParallelism()) {
  /** The bytes that each tab took when it was last seen awake. */
  const lastSeen = new Map<string, number>()
  let last: Sample | undefined
  let isOutdated = false
  let taking: Promise<Sample> | undefined

  async function take(): Promise<Sample> {
    const picture = await source.picture()
    const at = Date.now()
    const seconds = (at - (last?.snapshot.at ?? at)) / 1000
    const before = new Map(last?.picture.processes.map(each => [keyOf(each), each.cpuTime]))
    const itemsIn = (pid: number | undefined) => {
      const items = picture.occupants
        .filter(each => each.pid === pid)
        .flatMap(each => source.itemOf(each) ?? [])
      return [...new Map(items.map(item => [JSON.stringify(item), item])).values()]
    }
    const rows = picture.processes.map(figures => {
      const used = figures.cpuTime - (before.get(keyOf(figures)) ?? figures.cpuTime)
      return rowOf(figures, itemsIn(figures.pid), seconds > 0 ? (100 * used) / seconds / cores : 0)
    })

    if (lastSeen.size > MAX_LAST_SEEN) lastSeen.clear()
    for (const { items, memory } of rows) {
      const tabs = tabItemsOf(items)
      for (const { tabId } of tabs) lastSeen.set(tabId, Math.round(memory / tabs.length))
    }
    const sum = (name: 'memory' | 'cpu') => rows.reduce((total, row) => total + row[name], 0)
    const total = { memory: sum('memory'), cpu: oneDecimal(sum('cpu')) }
    const unplaced = itemsIn(undefined).filter(({ kind }) => kind === 'worker')
    isOutdated = false
    last = { picture, snapshot: { at, rows, unplaced, total, platform: process.platform, cores } }
    return last
  }

  const age = () => Date.now() - (last?.snapshot.at ?? Number.NEGATIVE_INFINITY)

  async function sample(force: boolean): Promise<Sample> {
    if (!force && last && !isOutdated && age() < SAMPLE_AGE) return last
    // One that began before the call is not fresh enough.
    if (force) await Promise.allSettled([taking])
    taking ??= take().finally(() => {
      taking = undefined
    })
    return taking
  }

  return {
    /** Of the last sample, in milliseconds. */
    age,

    snapshot: async (force = false): Promise<Snapshot> => (await sample(force)).snapshot,

    lastSeenOf: (tabIds: readonly string[]): Record<string, number> =>
      Object.fromEntries(tabIds.flatMap(id => (lastSeen.has(id) ? [[id, lastSeen.get(id)!]] : []))),

    /** Judges by a sample of its own, never by what a window saw earlier. */
    async endProcess(key: unknown): Promise<EndAnswer> {
      if (typeof key !== 'string' || !KEY_RE.test(key)) return { ok: false, error: 'bad process' }
      const { snapshot, picture } = await sample(true)
      const row = snapshot.rows.find(row => row.key === key)
      if (!row) return { ok: false, error: 'That process has already ended.' }
      if (!row.killable) {
        return { ok: false, error: 'This process cannot be ended from the task manager.' }
      }
      const held = picture.occupants.find(({ kind, pid }) => kind === 'page' && pid === row.pid)
      try {
        if (held?.kind === 'page') await source.endPage(held.page)
        else source.endExtension(row)
      } catch (error) {
        return { ok: false, error: `Could not end the process: ${(error as Error).message}` }
      }
      // The next caller must not be shown the process that has just ended.
      isOutdated = true
      return { ok: true, pid: row.pid, tabs: tabItemsOf(row.items).map(({ tabId }) => tabId) }
    },
  }
}
