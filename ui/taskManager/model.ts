import type { TabRecord } from '../../messages/tabState.ts'
import {
  type ProcessItem,
  type ProcessKind,
  type ProcessRow,
  type SnapshotAnswer,
  tabItemsOf,
} from '../../messages/taskManager.ts'

const MEGABYTE = 1024 * 1024
const SEPARATOR = ' · '

export type Column = 'name' | 'memory' | 'workingSet' | 'cpu' | 'pid'

export interface Sort {
  col: Column
  dir: 'ascending' | 'descending'
}

export interface ModelRow {
  key: string
  kind: ProcessKind | 'sleeping'
  pid?: number
  memory?: number
  workingSet?: number
  cpu?: number
  killable: boolean
  tabIds: string[]
  sleepingTabId?: string
  name: string
  /** The second line; may be empty. */
  sub: string
  favicon?: string
}

export type ShownTab = Pick<TabRecord, 'id' | 'title' | 'url' | 'favicon'>

/** The tabs as the window knows them. */
export interface WindowTabs {
  get(id: string): ShownTab | undefined
  selectedId: string | null
  sleeping: ShownTab[]
}

export function fmtMem(bytes: number | undefined): string {
  if (bytes === undefined) return '–'
  const size = bytes / MEGABYTE
  return `${size.toLocaleString(undefined, { maximumFractionDigits: size >= 10 ? 0 : 1 })} MB`
}

const tabTitle = (tab: ShownTab | undefined, fallback = '') =>
  tab ? tab.title || tab.url || fallback || 'New tab' : fallback || 'Tab'

const faviconOf = (tab: ShownTab | undefined) =>
  tab?.url.startsWith('zuli://') ? undefined : tab?.favicon?.url

function describe(item: ProcessItem, tabs: WindowTabs): string {
  switch (item.kind) {
    case 'tab':
      return `${item.private ? 'Private tab' : 'Tab'}: ${tabTitle(tabs.get(item.tabId), item.title || item.url)}`
    case 'subframe': {
      const tab = tabs.get(item.tabId)
      return `Subframe: ${item.origin || '?'}${tab ? ` (in ${tabTitle(tab)})` : ''}`
    }
    case 'extension':
      return `Extension: ${item.name || item.extensionId} (${item.page})`
    case 'worker':
      return `Service worker: ${item.origin || '?'}`
    case 'other':
      return `Window: ${item.title || item.url || 'untitled'}`
    default:
      return item.label
  }
}

function rowOfProcess(row: ProcessRow, tabs: WindowTabs): ModelRow {
  const { key, kind, pid, memory, workingSet, cpu, killable, items } = row
  const tabIds = tabItemsOf(items).map(({ tabId }) => tabId)
  const figures = { key, kind, pid, memory, workingSet, cpu, killable, tabIds }
  const tabsFirst = [...tabItemsOf(items), ...items.filter(item => item.kind !== 'tab')]
  const texts = tabsFirst.map(item => describe(item, tabs))
  const [first = '', ...rest] = texts
  if (tabIds[0] !== undefined) {
    const sub = [...(tabIds.some(id => id === tabs.selectedId) ? ['On screen'] : []), ...rest].join(SEPARATOR)
    return { ...figures, kind: 'tab', name: first, sub, favicon: faviconOf(tabs.get(tabIds[0])) }
  }
  if (first && ['extension', 'worker', 'subframe', 'other'].includes(kind)) {
    return { ...figures, name: first, sub: rest.join(SEPARATOR) }
  }
  return {
    ...figures,
    name: row.label || 'Process',
    sub: texts.filter(text => text !== row.label).join(SEPARATOR),
  }
}

export function buildModel({ rows, unplaced }: SnapshotAnswer, tabs: WindowTabs): ModelRow[] {
  const processes = rows.map(row => rowOfProcess(row, tabs))
  // A sample can be a moment older than the sleep of a tab.
  const isGone = ({ tabIds }: ModelRow) =>
    tabIds.length > 0 && tabIds.every(id => tabs.sleeping.some(tab => tab.id === id))
  return [
    ...processes.filter(row => !isGone(row)),
    ...unplaced.map((item, index): ModelRow => {
      const name = describe(item, tabs)
      const sub = 'Its process is still being identified'
      return { key: `u${index}:${name}`, kind: item.kind, killable: false, tabIds: [], name, sub }
    }),
    ...tabs.sleeping.map(
      (tab): ModelRow => ({
        key: `sleep:${tab.id}`,
        kind: 'sleeping',
        memory: 0,
        workingSet: 0,
        killable: false,
        tabIds: [],
        sleepingTabId: tab.id,
        name: `Tab: ${tabTitle(tab)}`,
        sub: 'Sleeping, 0 MB',
        favicon: faviconOf(tab),
      }),
    ),
  ]
}

function median(values: number[]): number | undefined {
  const inOrder = values.toSorted((a, b) => a - b)
  const middle = (inOrder.length - 1) / 2
  return inOrder.length > 0
    ? Math.round((inOrder[Math.floor(middle)]! + inOrder[Math.ceil(middle)]!) / 2)
    : undefined
}

/** What the sleeping tabs would take: `known` of them were measured, `guessed` count as a typical tab. */
export function savedEstimate({ rows, lastSeen }: SnapshotAnswer, sleepingIds: readonly string[]) {
  const single = rows.filter(({ items, memory }) => memory > 0 && tabItemsOf(items).length === 1)
  const typical = median(single.map(({ memory }) => memory))
  const measured = sleepingIds.flatMap(id => lastSeen[id] ?? [])
  const known = measured.length
  const guessed = typical === undefined ? 0 : sleepingIds.length - known
  const bytes = measured.reduce((sum, each) => sum + each, guessed * (typical ?? 0))
  return known + guessed > 0 ? { bytes, known, guessed } : undefined
}

const compare = <Value>(a: Value, b: Value) => (a < b ? -1 : Number(a > b))

export function sorted(model: readonly ModelRow[], { col, dir }: Sort): ModelRow[] {
  const valueIn = (row: ModelRow) => (col === 'name' ? row.name.toLowerCase() : (row[col] ?? -1))
  const sign = dir === 'ascending' ? 1 : -1
  return model.toSorted((a, b) => sign * compare(valueIn(a), valueIn(b)) || compare(a.key, b.key))
}

/** The order after a click on a column's header. */
export function nextSort(sort: Sort, col: Column): Sort {
  const isAscending = col === sort.col ? sort.dir === 'descending' : col === 'name'
  return { col, dir: isAscending ? 'ascending' : 'descending' }
}
