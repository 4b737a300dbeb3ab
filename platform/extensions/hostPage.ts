import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Engine } from '../engine/engine.ts'
import type { NativeTheme } from '../services/nativeTheme.ts'
import type { Contexts } from './contexts.ts'
import { type HiddenTarget, inspectTarget, openHidden } from './hiddenTarget.ts'
import { HOST_PAGE } from './manifest.ts'
import { baseOf } from './shared/wire.ts'

export interface HostPageListeners {
  onStorageChanged(changes: unknown, area: string): void
  onAlarm(): void
  /** The extension's process has ended. */
  onCrash(): void
}

export interface ExtensionWindow {
  /** What its pages give as their place. */
  readonly name: string
  readonly closed: Promise<void>
  focus(): void
  /** Opens the engine's developer tools for its page, or brings them forward. */
  inspect(): Promise<void>
  /** With `isAsked` the page may ask the user first whether they give up unsaved work. */
  close(options?: { isAsked: boolean }): void
}

const BINDING = 'corvellaReport'
const LISTEN = `() => {
  const report = (...args) => ${BINDING}(JSON.stringify(args))
  chrome.storage?.onChanged.addListener((changes, area) => report('storage', changes, area))
  chrome.alarms?.onAlarm.addListener(() => report('alarm'))
}`
const CALL_ALL = `calls => Promise.all(calls.map(async ([path, ...args]) => {
  const names = path.split('.')
  const owner = names.slice(0, -1).reduce((object, name) => object[name], chrome)
  try {
    return { value: await owner[names.at(-1)](...args) }
  } catch (error) {
    return { error: error.message }
  }
}))`

const FIND_TRIES = 200
const FIND_PAUSE = 25

type Outcome = { value?: unknown; error?: string }

/** An empty page of an extension, through which the host uses the engine's own API in the extension's name. */
export class HostPage {
  readonly #engine: Engine
  readonly #contexts: Contexts
  readonly #theme: NativeTheme
  readonly #url: string
  readonly #page: HiddenTarget
  #held: { call: unknown[]; settle(outcome: Outcome): void }[] = []

  static async open(
    engine: Engine,
    contexts: Contexts,
    theme: NativeTheme,
    id: string,
    listeners: HostPageListeners,
  ): Promise<HostPage> {
    const url = baseOf(id) + HOST_PAGE
    const page = await openHidden(engine, url)
    page.session.on('Inspector.targetCrashed', listeners.onCrash)
    page.session.on('Runtime.bindingCalled', ({ payload }) => {
      const [what, changes, area] = JSON.parse(payload)
      if (what === 'storage') listeners.onStorageChanged(changes, String(area))
      else listeners.onAlarm()
    })
    await page.session.send('Runtime.enable')
    await page.session.send('Runtime.addBinding', { name: BINDING })
    await page.run(LISTEN)
    return new HostPage(engine, contexts, theme, url, page)
  }

  constructor(engine: Engine, contexts: Contexts, theme: NativeTheme, url: string, page: HiddenTarget) {
    this.#engine = engine
    this.#contexts = contexts
    this.#theme = theme
    this.#url = url
    this.#page = page
  }

  /** Calls a method such as "storage.local.get". The calls of one turn travel together. */
  call(path: string, ...args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const settle = ({ value, error }: Outcome) =>
        error === undefined ? resolve(value) : reject(new Error(error))
      if (this.#held.push({ call: [path, ...args], settle }) === 1) setImmediate(() => this.#flush())
    })
  }

  /** A window with a title bar and nothing else. It starts empty, so that its line is there before its page. */
  async openWindow(
    url: string,
    size: { width: number; height: number },
    name: string,
  ): Promise<ExtensionWindow> {
    const { browser } = this.#engine
    const start = `${this.#url}#${randomUUID()}`
    const { id } = (await this.call('windows.create', { url: start, type: 'popup', ...size })) as {
      id: number
    }
    const targetId = await this.#findTarget(start)
    const session = await this.#engine.attach(targetId)
    this.#theme.applyTo(session)
    await this.#contexts.servePage(session, 'page', name)
    session.send('Page.navigate', { url }).then(
      () => session.tell('Page.resetNavigationHistory'),
      () => {},
    )
    return {
      name,
      closed: new Promise(resolve => session.onEnd(() => resolve())),
      focus: () => void this.call('windows.update', id, { focused: true }).catch(() => {}),
      inspect: () => inspectTarget(this.#engine, targetId),
      close({ isAsked } = { isAsked: false }) {
        if (isAsked) session.tell('Page.close')
        else browser.tell('Target.closeTarget', { targetId })
      },
    }
  }

  close(): void {
    this.#page.close()
  }

  async #findTarget(url: string): Promise<string> {
    for (let tries = 0; tries < FIND_TRIES; tries++) {
      const { targetInfos } = await this.#engine.browser.send('Target.getTargets', {
        filter: [{ type: 'page' }],
      })
      const target = targetInfos.find(each => each.url === url)
      if (target) return target.targetId
      await sleep(FIND_PAUSE)
    }
    throw new Error('The window did not open.')
  }

  async #flush(): Promise<void> {
    const held = this.#held
    this.#held = []
    try {
      const outcomes = (await this.#page.run(
        CALL_ALL,
        held.map(({ call }) => call),
      )) as Outcome[]
      for (const [index, { settle }] of held.entries()) settle(outcomes[index] ?? {})
    } catch (error) {
      for (const { settle } of held) settle({ error: (error as Error).message })
    }
  }
}
