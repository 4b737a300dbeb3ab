import { cleanText } from '../../ext/cleanText.ts'
import type { AnswerOf, DataOf } from '../../messages/define.ts'
import type { Collection, SyncStatus, syncMessages } from '../../messages/sync.ts'
import type { Secrets } from '../../platform/services/secrets.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { messageOf } from '../util/errors.ts'
import { loadSignIn, localSignOutCleanup } from './account.ts'
import { SyncClient } from './client.ts'
import type { SyncContext, SyncProfile } from './context.ts'
import { errorText } from './errorText.ts'
import { openSyncFiles, type WriteFile } from './files.ts'
import { syncCollection } from './merge/index.ts'
import { backingOff, canRun, makeClient, phase, serverUrl } from './phase.ts'
import type { Adapter, Clock } from './records.ts'
import { type OpenSignOnWindow, type Request, type SyncRequest, syncRequests } from './requests.ts'
import { createRunLoop } from './runLoop.ts'
import { freshRemote, freshState, orderJoin, saveRemote } from './state.ts'
import { status } from './status.ts'

export interface EngineOptions {
  /** Where its files live. */
  folder: string
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>
  clock: Clock
  fetch: typeof fetch
  defaultServerUrl: string
  profile: SyncProfile
  adapters: Readonly<Record<Collection, Adapter>>
  tell: SyncContext['tell']
  openSignOnWindow: OpenSignOnWindow
  writeFile?: WriteFile
}

const START_DELAY = 10_000
const PERIOD = 300_000
const FOCUS_GAP = 120_000
const STOP_LIMIT = 2000
/** A burst of changes is told once. */
const STATUS_DELAY = 150

/** What is kept of other computers. */
const SHOWN_ONLY = ['tabs', 'extensions', 'pagebot'] as const

/** Keeps one profile the same as the others of its account. */
export function createSyncEngine(options: EngineOptions) {
  const { clock, fetch, profile } = options
  const requests = syncRequests(options.openSignOnWindow)
  let dropStatus = () => {}
  let lastStatus: SyncStatus | undefined

  const sync: SyncContext = {
    clock,
    profile,
    adapters: options.adapters,
    defaultServerUrl: options.defaultServerUrl,
    files: openSyncFiles(options.folder, options.secrets, options.writeFile),
    runtime: {
      ready: false,
      canEncrypt: false,
      syncing: false,
      failed: false,
      failures: 0,
      nextRetryAt: null,
      lastErrorStatus: null,
      abort: null,
      userAborted: false,
      rebuildClient: false,
      counts: { pushed: 0, pulled: 0, skipped: 0, tooLarge: 0 },
    },
    state: freshState(),
    secret: { token: null, syncKey: null },
    remote: freshRemote(),
    remoteDirty: false,
    pagebotClearedByPush: null,
    installedCache: new Set(),
    client: new SyncClient({ serverUrl: options.defaultServerUrl, clock, fetch }),
    createClient: account => new SyncClient({ serverUrl: serverUrl(sync), clock, fetch, ...account }),
    tell: options.tell,
    emitStatus() {
      dropStatus()
      dropStatus = clock.after(STATUS_DELAY, async () => {
        lastStatus = await status(sync)
        options.tell('sync:status', lastStatus)
      })
    },
    requestRun: () => loop.requestRun(),
    cancelRetry: () => loop.cancelRetry(),
    exclusive: work => loop.exclusive(work),
  }
  const loop = createRunLoop(sync, syncCollection)

  async function load(): Promise<void> {
    const { files, runtime } = sync
    const state = await files.loadState()
    if (state) sync.state = state
    runtime.canEncrypt = await options.secrets.encrypt('').then(
      () => true,
      () => false,
    )
    await loadSignIn(sync)
    // Without the state nobody knows which server the token is for.
    if (!state && (sync.secret.token || sync.secret.syncKey)) await localSignOutCleanup(sync)
    // Also while nobody is signed in: who comes back to the account goes on with it.
    if (runtime.canEncrypt) await loadRemote()
    makeClient(sync)
    sync.installedCache = await profile.installedStoreIds()
  }

  async function loadRemote(): Promise<void> {
    const remote = await sync.files.loadRemote()
    if (remote) sync.remote = remote
    const isLost = !remote && SHOWN_ONLY.some(name => sync.state.joined[name])
    if (!isLost) return
    await orderJoin(sync, SHOWN_ONLY)
    await saveRemote(sync)
  }

  function runWhenIdle(): void {
    if (phase(sync) === 'idle') void sync.requestRun()
  }

  function runPeriodically(): void {
    clock.after(PERIOD, () => {
      runWhenIdle()
      runPeriodically()
    })
  }

  let started: Promise<void> | undefined

  async function start(): Promise<void> {
    if (!profile.isGuest) {
      await load().catch(error => console.warn('sync: could not load its state', messageOf(error)))
    }
    sync.runtime.ready = true
    sync.emitStatus()
    if (profile.isGuest) return
    clock.after(START_DELAY, runWhenIdle)
    runPeriodically()
  }

  const engine = {
    /** Reads the files, once. */
    start: (): Promise<void> => {
      started ??= start()
      return started
    },

    /** What the windows were told last. */
    get lastStatus() {
      return lastStatus
    },

    async status(): Promise<SyncStatus> {
      await engine.start()
      return status(sync)
    },

    /** Something of this kind has changed in the profile. */
    notify: loop.notify,

    /** The user has come back to a window. */
    focused(): void {
      const { lastSync } = sync.state
      const isDue = lastSync === null || clock.now() - lastSync > FOCUS_GAP
      if (isDue && canRun(sync) && !backingOff(sync)) void sync.requestRun()
    },

    /** Ends the run in progress as the program quits, so that no file is left half written. */
    async stop(): Promise<void> {
      sync.runtime.ready = false
      loop.abortRun()
      await withinLimit(
        loop.exclusive(async () => {}),
        STOP_LIMIT,
      )
    },

    /** Answers a window. Never fails. */
    async request<Name extends SyncRequest>(
      name: Name,
      data: DataOf<(typeof syncMessages)[Name]>,
    ): Promise<AnswerOf<(typeof syncMessages)[Name]>> {
      type Answer = AnswerOf<(typeof syncMessages)[Name]>
      const { answer, isDirect, stopsRun, isBare } = requests[name] as unknown as Request<Name>
      const refuse = async (error: string) =>
        ({ ok: false, error, status: await status(sync) }) as unknown as Answer
      if (profile.isGuest) return refuse('Guest windows cannot use sync.')
      await engine.start()
      if (stopsRun) loop.abortRun()
      try {
        const work = () => answer(sync, data)
        const result = await (isDirect ? work() : sync.exclusive(work))
        sync.emitStatus()
        return (isBare ? result : { ...result, status: await status(sync) }) as Answer
      } catch (error) {
        // Never with the data: it can hold a password.
        console.warn(`sync: ${name} failed: ${cleanText(messageOf(error), 200)}`)
        return refuse(errorText(error))
      }
    },
  }
  return engine
}

export type SyncEngine = ReturnType<typeof createSyncEngine>
