import { fromWindow, type Outcome, type Refusal } from './define.ts'

/** What runs in a process. */
export type ProcessItem =
  | { kind: 'tab'; tabId: string; title: string; url: string; private: boolean }
  | { kind: 'ui' | 'service' | 'devtools'; label: string }
  | { kind: 'other'; label: string; title: string; url: string }
  | {
      kind: 'extension'
      extensionId: string
      name: string
      page: 'background page' | 'page' | 'service worker'
    }
  | { kind: 'subframe'; tabId: string; origin: string }
  | { kind: 'worker'; origin: string }

export type ProcessKind = ProcessItem['kind'] | 'browser' | 'gpu' | 'utility' | 'system' | 'renderer'

export interface ProcessRow {
  /** Names this very process, and no later one with the same pid. */
  key: string
  pid: number
  processType: string
  kind: ProcessKind
  label: string
  /** In bytes: private memory where `privateMemory` says so, else the working set. */
  memory: number
  privateMemory: boolean
  workingSet: number
  /** Per cent of all cores together. */
  cpu: number
  killable: boolean
  items: ProcessItem[]
}

export interface Snapshot {
  at: number
  rows: ProcessRow[]
  /** Service workers whose process is not known yet. */
  unplaced: ProcessItem[]
  total: { memory: number; cpu: number }
  platform: string
  cores: number
}

export interface SnapshotAnswer extends Snapshot {
  ok: true
  /** The bytes that each of the sleeping tabs took when it was last seen awake. */
  lastSeen: Record<string, number>
}

export type EndAnswer = Outcome<{ pid: number; tabs: string[] }>

export interface WindowTab {
  id: string
  title: string
  url: string
  asleep: boolean
  selected: boolean
  task: string
}

export const taskManagerMessages = {
  'taskman:snapshot': fromWindow<{ sleeping?: string[] } | undefined, SnapshotAnswer | Refusal>(),
  /** Takes the key of a row. */
  'taskman:end': fromWindow<string, EndAnswer>(),
}

export interface TaskManagerQuestions {
  'taskman:tabsRequest': { data: undefined; answer: WindowTab[] }
}

export const tabItemsOf = (items: readonly ProcessItem[]) => items.filter(item => item.kind === 'tab')
