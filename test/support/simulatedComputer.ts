import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createPlacesService, type PlacesService } from '../../main/places/placesService.ts'
import { createAdapters } from '../../main/sync/adapters/index.ts'
import { SyncClient } from '../../main/sync/client.ts'
import { createSyncEngine, type SyncEngine } from '../../main/sync/engine.ts'
import { openSyncFiles } from '../../main/sync/files.ts'
import { checkOf } from '../../main/sync/phase.ts'
import { freshState } from '../../main/sync/state.ts'
import type { Json } from '../../messages/define.ts'
import type { PlacesAction, PlacesAnswer, PlacesFields } from '../../messages/places/places.ts'
import type { ProfileLook } from '../../messages/profiles.ts'
import type { Collection, SyncAnswer } from '../../messages/sync.ts'
import { MAILBOX_PASSWORD, type SyncServer } from './syncServer.ts'

export const EMAIL = 'ada@example.com'
export const PASSPHRASE = 'correct horse'
const SERVER = 'https://sync.example'

/** Files are no secret here, and reading them helps when a simulation fails. */
const secrets = { encrypt: async (text: string) => text, decrypt: async (text: string) => text }

/** Before a second look at many deletions. */
const RECHECK_PAUSE = 1500

export interface SimulatedComputer {
  readonly name: string
  /** How far its clock is off, in ms. */
  skew: number
  now(): number
  /** Asks its history service, as a window would. */
  places<Action extends PlacesAction>(action: Action, fields: PlacesFields<Action>): PlacesAnswer<Action>
  readonly settings: Map<string, Json>
  look: ProfileLook
  readonly extensions: Set<string>
  tabs: string[]
  /** What its history service does every hour. */
  tidyUp(): void
  /** Ends with the run, or with the computer. Gives what the user would be told. */
  sync(): Promise<string | undefined>
  /** Switches collections on or off. */
  setTypes(types: Partial<Record<Collection, boolean>>): Promise<string | undefined>
  /** For each other computer its name and what is open there. */
  tabsElsewhere(): Promise<string[]>
  offers(): Promise<string[]>
  /** For a computer that has forgotten its account or key. */
  signIn(): Promise<string | undefined>
  /** Gives the account a new sync key. */
  changeKey(): Promise<string | undefined>
  /** Dies as it writes a file of sync for the so-many-th time from now, before or after that. */
  crashAt(write: number, isWritten: boolean): void
  readonly isDead: boolean
  /** Starts it again after a crash or, without one, as at the next day. `between` may meddle with its files. */
  restart(between?: (folder: string) => void): Promise<void>
  close(): void
}

export interface ComputerOptions {
  name: string
  folder: string
  /** The true time. */
  time(): number
  server: SyncServer
  syncKey: Buffer
}

/** Runs a synchronous piece of the program at the computer's own time. */
function atTime<Result>(time: number, work: () => Result): Result {
  const { now } = Date
  Date.now = () => time
  try {
    return work()
  } finally {
    Date.now = now
  }
}

/** A program of the user's account, which sends whatever it is told to once it has a key. */
export async function signIn({
  name,
  time,
  server,
}: Pick<ComputerOptions, 'name' | 'time' | 'server'>): Promise<SyncClient> {
  const clock = { now: time, after: () => () => {} }
  const client = new SyncClient({ serverUrl: SERVER, clock, fetch: server.fetch })
  await client.login(EMAIL, MAILBOX_PASSWORD, name)
  return client
}

/** One user's computer: a real engine of sync and a real history, without a browser around them. */
export async function startComputer(options: ComputerOptions): Promise<SimulatedComputer> {
  const { name, folder, time, server, syncKey } = options
  const syncFolder = join(folder, 'sync')
  const historyFile = join(folder, 'browsingData2.sqlite')
  mkdirSync(syncFolder, { recursive: true })
  let service: PlacesService
  let engine: SyncEngine
  /** What an engine asks after its computer has died is never answered. */
  let life: { isOver: boolean; end(): void; ended: Promise<void> }
  let crash: { write: number; isWritten: boolean } | undefined

  /** What the user is told when a request fails. A dead computer says nothing. */
  async function ask(request: Promise<SyncAnswer>): Promise<string | undefined> {
    const answer = await Promise.race([request, life.ended])
    return answer && !answer.ok ? answer.error : undefined
  }

  const computer: SimulatedComputer = {
    name,
    skew: 0,
    now: () => time() + computer.skew,
    places: (action, fields) =>
      atTime(computer.now(), () => service.handleRequest({ action, ...fields } as never)) as never,
    settings: new Map<string, Json>(),
    look: { name: 'Main', color: '#000000', avatar: null },
    extensions: new Set(),
    tabs: [],
    tidyUp: () => atTime(computer.now(), () => service.cleanupHistoryDatabase()),
    sync: () => ask(engine.request('sync:syncNow', undefined)),
    setTypes: types => ask(engine.request('sync:setTypes', { types })),
    async tabsElsewhere() {
      const { devices } = await engine.request('sync:getRemoteTabs', undefined)
      return devices.map(({ deviceName, tasks }) =>
        [deviceName, ...tasks.flatMap(({ tabs }) => tabs.map(({ url }) => url))].join(' '),
      )
    },
    async offers() {
      const { offers } = await engine.request('sync:getOffers', undefined)
      return offers.map(({ id }) => id).sort()
    },
    async signIn() {
      const { state } = await engine.status()
      const account = { email: EMAIL, password: MAILBOX_PASSWORD, deviceName: name }
      const error = state === 'signed-out' ? await ask(engine.request('sync:signIn', account)) : undefined
      if (error || life.isOver) return error
      if ((await engine.status()).state === 'needs-passphrase') {
        await ask(engine.request('sync:unlock', { passphrase: PASSPHRASE }))
      }
      // It syncs at once. This ends with that run.
      return computer.sync()
    },
    changeKey: () =>
      ask(engine.request('sync:changePassphrase', { current: PASSPHRASE, next: PASSPHRASE, rotate: true })),
    crashAt(write, isWritten) {
      crash = { write, isWritten }
    },
    get isDead() {
      return life.isOver
    },
    async restart(between) {
      life.end()
      service.close()
      between?.(folder)
      await boot()
    },
    close() {
      life.end()
      service.close()
    },
  }

  async function boot(): Promise<void> {
    let end = () => {}
    const ended = new Promise<void>(resolve => {
      end = resolve
    })
    const own = {
      isOver: false,
      ended,
      end() {
        own.isOver = true
        end()
      },
    }
    life = own
    crash = undefined
    const never = new Promise<never>(() => {})
    const alive = <Value>(value: Value): Value | Promise<never> => (own.isOver ? never : value)
    service = atTime(computer.now(), () =>
      createPlacesService(historyFile, { onChange() {}, onDamage: aside => rmSync(aside, { force: true }) }),
    )

    engine = createSyncEngine({
      folder: syncFolder,
      secrets,
      clock: {
        now: computer.now,
        // Runs begin when the simulation says so. Only the pause within one has to end.
        after(delay, callback) {
          if (delay !== RECHECK_PAUSE) return () => {}
          const soon = setImmediate(callback)
          return () => clearImmediate(soon)
        },
      },
      fetch: async (input, init) => {
        await alive(undefined)
        return alive(await server.fetch(input, init))
      },
      defaultServerUrl: SERVER,
      profile: {
        isGuest: false,
        isMain: true,
        name: async () => null,
        isPagebotAvailable: () => false,
        localBot: async () => ({ tokens: { pageTokenGroups: [], siteTokenUrls: [] }, isRunning: false }),
        installedStoreIds: async () => computer.extensions,
      },
      adapters: createAdapters({
        places: {
          request: async (action, fields) => alive(computer.places(action, fields)),
          tellChange() {},
        },
        settings: {
          get: key => computer.settings.get(key),
          set: (key, value) => void computer.settings.set(key, value),
        },
        profile: {
          getLook: async () => computer.look,
          async setLook(look) {
            computer.look = look as ProfileLook
            return { ok: true }
          },
          listedSince: async () => 'once',
        },
        extensions: {
          list: async () => [...computer.extensions].map(id => ({ id, name: id, source: 'webstore' })),
          listId: () => 'one',
        },
        readBotSetup: async () => null,
        openTabs: {
          ask: async () => ({
            tasks: [{ name: null, tabs: computer.tabs.map(url => ({ url, title: '' })) }],
          }),
          phoneLink: () => null,
        },
      }),
      tell() {},
      openSignOnWindow: () => {
        throw new Error('Nobody signs in here.')
      },
      async writeFile(file, text) {
        await alive(undefined)
        const isLast = crash && --crash.write < 0
        if (!isLast || crash?.isWritten) writeFileSync(file, text)
        if (isLast) own.end()
        await alive(undefined)
      },
    })
    await engine.start()
  }

  const client = await signIn(options)
  const files = openSyncFiles(syncFolder, secrets, async (file, text) => writeFileSync(file, text))
  const deviceId = name.charCodeAt(0).toString(16).repeat(16)
  const accountKey = createHash('sha256').update(EMAIL).digest('hex')
  const account = {
    email: EMAIL,
    accountKey,
    accountServer: SERVER,
    deviceId,
    deviceName: name,
    keyVersion: 1,
    keyGen: 1,
  }
  const known = { server: SERVER, accountKey, check: checkOf(syncKey), keyGen: 1, retired: [] }
  const state = { ...freshState(), ...account, knownKeys: [known] }
  await files.saveState(state)
  await files.saveSecret({ token: client.token, syncKey: syncKey.toString('base64') })
  await boot()
  return computer
}
