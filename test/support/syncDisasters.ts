import { copyFileSync, existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PushedRecord } from '../../main/sync/client.ts'
import { DAY } from '../../main/sync/records.ts'
import type { Collection } from '../../messages/sync.ts'
import type { SimulatedComputer } from './simulatedComputer.ts'
import { lies } from './syncFaults.ts'
import type { Account, Intervention, SyncServer } from './syncServer.ts'

export interface Disaster {
  name: string
  /** Nothing unsent may be lost with it: whoever made it only there has no copy. */
  needsSync?: boolean
  /** It speaks with the server. */
  isBusy?: boolean
  /** What is on the computers in the end need not come from their users. */
  isForeign?: boolean
  /** May give what the user is told. */
  strike(computer: SimulatedComputer, place: Place): Promise<unknown>
}

export interface Place {
  server: SyncServer
  below(limit: number): number
  /** Lets time pass, in ms. */
  pass(time: number): void
  /** The computer's next run meets this server. */
  runWith(intervention: Intervention): Promise<void>
  /** Another program that has the sync key sends this. */
  send(collection: Collection, records: PushedRecord[]): Promise<void>
}

/** Moves the history, which is a file and its log. */
function copyHistory(folder: string, from: string, to: string): void {
  for (const part of ['', '-wal']) {
    rmSync(join(folder, to + part), { force: true })
    if (existsSync(join(folder, from + part)))
      copyFileSync(join(folder, from + part), join(folder, to + part))
  }
}

const HISTORY = 'browsingData2.sqlite'
const COPY = 'copy.sqlite'
const GARBAGE = 'not what was written here'.repeat(99)
const backups = new WeakMap<SyncServer, Map<string, Account>>()

const ODD_PAGES = [
  'https://a.example/',
  'https://odd.example/\ud800',
  'https://odd.example/\ud801',
  'https://odd.example/\0',
  ' https://odd.example/',
]
const ODD_TIMES = [-1, 8.64e15, Number.MAX_SAFE_INTEGER - 1, Number.MAX_SAFE_INTEGER]
const ODD_VALUES = [
  { title: 'cut \ud83d', tags: ['\ud83d', 'a\0b', '\u0085'], lastVisit: 1e15, visitCount: 1e300 },
  { title: ['no text'], tags: 'none', lastVisit: 8.64e15, visitCount: 1.5 },
]

/** What can go wrong in a simulated life. One life gets one kind of it: two at once can take the last copy. */
export const disasters: Disaster[] = [
  {
    name: 'loses a file of sync',
    isBusy: true,
    async strike(computer, { below }) {
      await computer.restart(folder => {
        const files = readdirSync(join(folder, 'sync'))
        const file = join(folder, 'sync', files[below(files.length)]!)
        if (below(2) === 0) rmSync(file)
        else writeFileSync(file, GARBAGE)
      })
      return computer.signIn()
    },
  },
  {
    name: 'loses its history',
    needsSync: true,
    strike: (computer, { below }) =>
      computer.restart(folder => {
        if (below(2) === 0) writeFileSync(join(folder, HISTORY), GARBAGE)
        else for (const part of ['', '-wal']) rmSync(join(folder, HISTORY + part), { force: true })
      }),
  },
  {
    name: 'gets an old copy of its history',
    needsSync: true,
    strike: (computer, { below }) =>
      computer.restart(folder => {
        if (existsSync(join(folder, COPY)) && below(2) === 0) copyHistory(folder, COPY, HISTORY)
        else copyHistory(folder, HISTORY, COPY)
      }),
  },
  {
    name: 'loses its settings',
    needsSync: true,
    strike: computer => computer.restart(() => computer.settings.clear()),
  },
  {
    name: 'sees its server restored',
    async strike(_, { server, below }) {
      const backup = backups.get(server)
      if (backup && below(2) === 0) server.restore(backup)
      else backups.set(server, server.backUp())
    },
  },
  {
    name: 'sees deletions forgotten',
    strike: async (_, { server }) => server.purge(0),
  },
  {
    name: 'gets rows that are not authentic',
    strike: (_, { below, runWith }) => runWith(below(2) === 0 ? lies.alteredRows : lies.swappedRows),
  },
  {
    name: 'changes the sync key',
    isBusy: true,
    strike: computer => computer.changeKey(),
  },
  {
    name: 'sleeps for long',
    strike: async (_, { below, pass }) => pass(below(60) * DAY),
  },
  {
    name: 'shares its sync key with a program that sends nonsense',
    isForeign: true,
    async strike(_, { below, send }) {
      const pick = <Item>(items: readonly Item[]): Item => items[below(items.length)]!
      for (const collection of ['bookmarks', 'history'] as const) {
        const deleted = below(4) === 0
        const record = { key: pick(ODD_PAGES), modified: pick(ODD_TIMES) }
        await send(collection, [deleted ? { ...record, deleted } : { ...record, value: pick(ODD_VALUES) }])
      }
    },
  },
  {
    name: 'has a clock of another month',
    needsSync: true,
    async strike(computer, { below }) {
      computer.skew = (below(200) - 100) * DAY
      computer.tidyUp()
    },
  },
]
