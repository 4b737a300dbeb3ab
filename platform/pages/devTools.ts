import { EventEmitter } from 'node:events'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'
import type { ManagedWindow } from '../services/windowManager.ts'
import type { Guest } from './guest.ts'

/** The developer tools need a moment to learn of the page's elements. */
const TRIES = 40
const PAUSE = 250

const RELOAD = 'corvellaReload'

/** The engine refuses the tools' own reload for a guest, without a word. */
const PASS_RELOADS_ON = `import('devtools://devtools/bundled/core/sdk/sdk.js').then(SDK => {
  SDK.ResourceTreeModel.ResourceTreeModel.prototype.reloadPage = isHard => ${RELOAD}(isHard ? 'hard' : '')
})`

/** What was typed into the console, watched or blocked would come back with the next page's tools. */
const FORGET_SETTINGS = `import('devtools://devtools/bundled/core/common/common.js').then(async ({ Settings }) => {
  while (!Settings.Settings.hasInstance()) await new Promise(resolve => setTimeout(resolve))
  const { syncedStorage, globalStorage, localStorage } = Settings.Settings.instance()
  const nowhere = { register() {}, set() {}, async get() {}, remove() {}, clear() {} }
  for (const storage of [syncedStorage, globalStorage, localStorage]) {
    Object.assign(storage, { object: { ...storage.object }, backingStore: nowhere })
  }
})`

/** "Disable cache" holds for the page itself too, as long as its tools are open. */
const IS_CACHE_OFF = `import('devtools://devtools/bundled/core/common/common.js').then(({ Settings }) =>
  Settings.Settings.instance().moduleSetting('cache-disabled').get())`
const ANSWER_LIMIT = 1000

/** Asks the tools' own modules, as they have no call for it. */
const reveal = (node: number) => `(async () => {
  const load = name => import('devtools://devtools/bundled/core/' + name)
  const [SDK, Common] = await Promise.all([load('sdk/sdk.js'), load('common/common.js')])
  for (let tries = 0; tries < ${TRIES}; tries++) {
    const page = SDK.TargetManager.TargetManager.instance().primaryPageTarget()
    const dom = page?.model(SDK.DOMModel.DOMModel)
    const nodes = await dom?.requestDocument() && await dom.pushNodesByBackendIdsToFrontend(new Set([${node}]))
    if (nodes?.get(${node})) return Common.Revealer.reveal(nodes.get(${node}))
    await new Promise(resolve => setTimeout(resolve, ${PAUSE}))
  }
})()`

/** Tells of the window of tools that have just opened, whichever page they are for. */
export const toolsWindows = new EventEmitter<{
  opened: [window: ManagedWindow]
  closed: [window: ManagedWindow]
}>()

type Inspected = Pick<Guest, 'session' | 'targetId'>

interface TabTools {
  /** Takes the place of the tools' own. */
  reload(ignoresCache: boolean): void
  /** Nothing that is done in them is kept. */
  isPrivate: boolean
}

function adapt(tools: Session, { reload, isPrivate }: TabTools): void {
  tools.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === RELOAD) reload(payload === 'hard')
  })
  const run = () => {
    tools.tell('Runtime.evaluate', { expression: PASS_RELOADS_ON })
    if (isPrivate) tools.tell('Runtime.evaluate', { expression: FORGET_SETTINGS })
  }
  tools.on('Page.domContentEventFired', run)
  tools.tell('Runtime.enable')
  tools.tell('Runtime.addBinding', { name: RELOAD })
  tools.tell('Page.enable')
  run()
}

/** The engine's developer tools for one page, in a window of their own. */
export class DevTools {
  readonly #engine: Engine
  readonly #guest: Inspected
  readonly #tab: TabTools | undefined
  #targetId: string | undefined
  #session: Session | undefined

  constructor(engine: Engine, guest: Inspected, tab?: TabTools) {
    this.#tab = tab
    this.#engine = engine
    this.#guest = guest
  }

  get isOpen(): boolean {
    return this.#targetId !== undefined
  }

  async toggle(): Promise<void> {
    if (this.#targetId) await this.#engine.browser.send('Target.closeTarget', { targetId: this.#targetId })
    else await this.#open()
  }

  /** Opens the tools at the element that lies at a point of the page. */
  async inspect(x: number, y: number): Promise<void> {
    const { session } = this.#guest
    await session.send('DOM.enable')
    const point = { x: Math.round(x), y: Math.round(y) }
    const { backendNodeId } = await session.send('DOM.getNodeForLocation', point)
    session.tell('DOM.disable')
    const targetId = this.#targetId ?? (await this.#open())
    const tools = await this.#engine.attach(targetId)
    try {
      await evaluate(tools, { expression: reveal(backendNodeId) })
    } finally {
      this.#engine.detach(tools)
    }
  }

  /** Tools that don't answer may do so. */
  async ignoresCache(): Promise<boolean> {
    if (!this.#session) return false
    const isOff = await evaluate(this.#session, { expression: IS_CACHE_OFF }, ANSWER_LIMIT).catch(swallow)
    return isOff !== false
  }

  async #open(): Promise<string> {
    const { targetId: guestId } = this.#guest
    const { targetId } = await this.#engine.browser.send('Target.openDevTools', { targetId: guestId })
    this.#targetId = targetId
    const session = await this.#engine.attach(targetId)
    this.#session = session
    const window: ManagedWindow = { session, evaluate: expression => evaluate(session, { expression }) }
    session.onEnd(() => {
      this.#targetId = undefined
      this.#session = undefined
      toolsWindows.emit('closed', window)
    })
    if (this.#tab) adapt(session, this.#tab)
    toolsWindows.emit('opened', window)
    return targetId
  }
}
