import { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { Session } from '../protocol/session.ts'
import { withinLimit } from '../timeLimit.ts'
import { APP_HOST, APP_ORIGIN } from './app.ts'
import { type HeldPart, serveApp } from './appServer.ts'
import { findChromium } from './executable.ts'
import {
  ENGINE_ENDED,
  type EngineProcess,
  type EngineSwitches,
  StartError,
  startChromium,
} from './process.ts'
import { prepareProfile } from './profile.ts'
import { removeTraces } from './traces.ts'

export interface EngineOptions extends EngineSwitches {
  /** The profile's folder; the engine keeps its own below it. */
  userDataPath: string
  /** The folder with the interface's files. */
  appFolder: string
  /** Before each start, while Chromium's folder is nobody's. */
  prepare?(engineFolder: string): void
}

const MANIFEST_ID = `${APP_ORIGIN}/`
const INSTALL_LIMIT = 60_000
/** A killed Corvella leaves a Chromium that needs a moment to notice, and that still holds the profile. */
const START_TRIES = 12
/** What Chromium says when DISPLAY names no display. Another try would find none either. */
const NO_DISPLAY = 'Missing X server'
const MAX_CRASHES = 3
const CRASH_WINDOW = 60_000

/**
 * The running Chromium. It lives as long as the program: when it dies unasked it is started again, and "restarted"
 * lets windows and pages build themselves anew.
 */
export class Engine extends EventEmitter<{ restarted: []; lost: [reason: string] }> {
  readonly #options: EngineOptions
  #process: EngineProcess | undefined
  #browser = new Session()
  #appServer: Awaited<ReturnType<typeof serveApp>> | undefined
  readonly #preparations = { document: new Set<Promise<unknown>>(), script: new Set<Promise<unknown>>() }
  #isRunning = false
  #isQuitting = false
  #crashes: number[] = []
  /** What Chromium says of itself, such as "Chrome/156.0.8078.73". */
  product = ''
  defaultUserAgent = ''

  constructor(options: EngineOptions) {
    super()
    // Every service of the layer waits for "restarted".
    this.setMaxListeners(30)
    this.#options = options
  }

  /** Takes calls from the beginning; those that come before Chromium is ready wait for it. */
  get browser(): Session {
    return this.#browser
  }

  session(id: string): Session {
    if (!this.#process) throw new Error('The engine was not started')
    return this.#process.connection.session(id)
  }

  /** Gives a new session of a target, beside those of others. */
  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true })
    return this.session(sessionId)
  }

  /** Ends such a session, and leaves its target to the others. */
  detach({ id: sessionId }: Session): void {
    this.browser.tell('Target.detachFromTarget', { sessionId })
  }

  async start(): Promise<void> {
    if (!this.#browser.isOpen) this.#browser = new Session()
    const engine = await this.#launch()
    this.#isRunning = true
    engine.connection.handOver(this.#browser)
    this.#watch(engine)
  }

  async #launch(): Promise<EngineProcess> {
    const executable = findChromium()
    if (!executable) {
      const chosen = process.env.CORVELLA_CHROMIUM
      throw new StartError(
        chosen
          ? `CORVELLA_CHROMIUM names ${chosen}, which is no program that can be started.`
          : 'Corvella needs Chromium, and none was found on this computer.',
      )
    }
    if (process.platform === 'linux' && !process.env.DISPLAY) {
      throw new StartError('Corvella needs a display to show its window, and DISPLAY names none.')
    }
    this.#appServer ??= await serveApp(this.#options.appFolder, part => this.#whenReady(part))
    const { userDataPath, hasTitleBar = false } = this.#options
    const folders = prepareProfile(userDataPath, hasTitleBar)
    for (let tries = 1; ; tries++) {
      this.#options.prepare?.(folders.data)
      const engine = startChromium(executable, folders, this.#appServer.port, this.#options)
      this.#process = engine
      const failure = await this.#prepare(engine)
      // A program that is about to end needs no other one.
      if (failure === undefined || this.#isQuitting) return engine
      if (tries === START_TRIES || failure.includes(NO_DISPLAY))
        throw new StartError(`Chromium did not start. ${failure}`.trim())
      await sleep(250)
    }
  }

  /**
   * The interface's pages get this part only after the preparation. So the engine can load a page while we put scripts
   * into it, or make ready what it needs once it runs.
   */
  holdPages(part: HeldPart, preparation: Promise<unknown>): void {
    const preparations = this.#preparations[part]
    preparations.add(preparation)
    const end = () => preparations.delete(preparation)
    preparation.then(end, end)
  }

  async #whenReady(part: HeldPart): Promise<void> {
    // The installation of the app loads a page too, before there is anything to prepare it with.
    if (this.#isRunning) await Promise.allSettled(this.#preparations[part])
  }

  /** Ends Chromium the clean way, so that it writes what it still holds. */
  async quit(): Promise<void> {
    this.#isQuitting = true
    const engine = this.#process
    if (engine) {
      engine.connection.browser.tell('Browser.close')
      const isEnded = await withinLimit(
        engine.ended.then(() => true),
        5000,
        false,
      )
      if (!isEnded) engine.kill()
      await engine.ended
      removeTraces(engine.folders.records)
    }
    this.#appServer?.close()
  }

  /** Gives what went wrong when Chromium ended at once, which happens while another one still holds the profile. */
  async #prepare(engine: EngineProcess): Promise<string | undefined> {
    const { browser } = engine.connection
    // The answer also waits for Chromium's list of apps; a window asked for earlier would fail.
    const isInstalled = browser.send('PWA.getOsAppState', { manifestId: MANIFEST_ID }, INSTALL_LIMIT).then(
      () => true,
      () => false,
    )
    const version = await Promise.race([browser.send('Browser.getVersion'), engine.ended])
    if (typeof version === 'string') return version
    this.product = version.product
    this.defaultUserAgent = version.userAgent
    await this.#allowApp(browser)
    if (!(await isInstalled)) await this.#installApp(browser)
    return undefined
  }

  async #installApp(browser: Session): Promise<void> {
    try {
      await browser.send(
        'PWA.install',
        { manifestId: MANIFEST_ID, installUrlOrBundleUrl: `http://${APP_HOST}/` },
        INSTALL_LIMIT,
      )
    } catch {
      throw new StartError(
        `This Chromium (${this.product.replace(/^\w+\//, '')}) cannot hold Corvella's windows; install a newer one.`,
      )
    }
  }

  async #allowApp(browser: Session): Promise<void> {
    const allow = (name: string, setting: 'granted' | 'denied' = 'granted') =>
      browser.send('Browser.setPermission', { permission: { name }, setting, origin: APP_ORIGIN })
    await Promise.all([
      // Chromium draws no title bar for an app that may manage its windows.
      allow('window-management', this.#options.hasTitleBar ? 'denied' : 'granted'),
      allow('clipboard-read'),
      allow('clipboard-write'),
      allow('notifications'),
      // For what the app lacks, Chromium would ask by itself after a page was allowed. Pages gain nothing from these.
      allow('camera'),
      allow('microphone'),
      allow('geolocation'),
      // Pages would read "denied", and never ask.
      browser.send('Browser.setPermission', { permission: { name: 'notifications' }, setting: 'prompt' }),
    ])
  }

  #watch(engine: EngineProcess): void {
    engine.ended.then(async output => {
      this.#isRunning = false
      if (this.#isQuitting) return
      const now = Date.now()
      this.#crashes = [...this.#crashes.filter(time => now - time < CRASH_WINDOW), now]
      if (this.#crashes.length > MAX_CRASHES) {
        this.emit('lost', `Chromium keeps ending. ${output}`.trim())
        return
      }
      console.warn(`Chromium ended and is started again. ${output}`.trim())
      try {
        await this.start()
        this.emit('restarted')
      } catch (error) {
        this.#browser.end(ENGINE_ENDED)
        this.emit('lost', error instanceof Error ? error.message : String(error))
      }
    })
  }
}
