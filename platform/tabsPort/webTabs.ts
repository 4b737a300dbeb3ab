import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { namesReservedHost } from '../internalPages.ts'
import type { LivePage } from '../pages/livePage.ts'
import type { PageView } from '../pages/pageView.ts'
import { isOpenToClients, NO_TARGET } from './rules.ts'

type TargetInfo = Protocol.Target.TargetInfo

/** A tab for as long as it shows the web in one guest. */
export interface WebTab {
  readonly page: PageView
  readonly live: LivePage
  readonly targetId: string
}

/** The tabs that clients may see. A guest that is not listed here does not exist for them. */
export class WebTabs extends EventEmitter<{ added: [WebTab]; changed: [WebTab]; removed: [WebTab] }> {
  readonly #pages = new Set<PageView>()
  readonly #listed = new Map<PageView, WebTab>()
  readonly #watched = new WeakSet<LivePage>()
  /** On their way to a page of the browser or a local file. */
  readonly #leaving = new WeakSet<LivePage>()
  readonly #targets = new Map<string, TargetInfo>()

  constructor(engine: Engine) {
    super()
    this.setMaxListeners(0)
    const start = () => {
      this.#targets.clear()
      for (const event of ['Target.targetCreated', 'Target.targetInfoChanged'] as const)
        engine.browser.on(event, ({ targetInfo }) => this.#targets.set(targetInfo.targetId, targetInfo))
      engine.browser.on('Target.targetDestroyed', ({ targetId }) => this.#targets.delete(targetId))
    }
    start()
    engine.on('restarted', start)
  }

  /** The page is a tab's from now on. */
  add(page: PageView): void {
    const check = () => this.#check(page)
    this.#pages.add(page)
    for (const event of [
      'did-navigate',
      'did-navigate-in-page',
      'did-stop-loading',
      'page-title-updated',
    ] as const)
      page.on(event, check)
    page.once('destroyed', () => {
      this.#pages.delete(page)
      check()
    })
    page.whenReady().then(check, swallow)
  }

  all(): WebTab[] {
    return [...this.#listed.values()]
  }

  of(page: PageView): WebTab | undefined {
    return this.#listed.get(page)
  }

  find(targetId: unknown): WebTab | undefined {
    return this.all().find(tab => tab.targetId === targetId)
  }

  get(targetId: unknown): WebTab {
    const tab = this.find(targetId)
    if (!tab) throw new Error(NO_TARGET)
    return tab
  }

  /** As the engine would describe an ordinary tab. */
  describe({ page, targetId }: WebTab): TargetInfo {
    const { browserContextId, openerId, canAccessOpener = false } = this.#targets.get(targetId) ?? {}
    const opener = this.find(openerId) ? { openerId, canAccessOpener } : { canAccessOpener: false }
    return {
      targetId,
      type: 'page',
      title: page.title,
      url: page.url,
      attached: true,
      browserContextId,
      ...opener,
    }
  }

  #check(page: PageView): void {
    const live = this.#pages.has(page) ? page.live : undefined
    if (live) this.#watch(page, live)
    const isWeb = live?.guest.session.isOpen && !this.#leaving.has(live) && isOpenToClients(page.url)
    const listed = this.#listed.get(page)
    if (listed && isWeb && listed.live === live) {
      this.emit('changed', listed)
      return
    }
    if (listed) {
      this.#listed.delete(page)
      this.emit('removed', listed)
    }
    if (!live || !isWeb) return
    const tab = { page, live, targetId: live.guest.targetId }
    this.#listed.set(page, tab)
    this.emit('added', tab)
  }

  /** The page's own events can be seconds late: a client's scripts must be gone before the next document is there. */
  #watch(page: PageView, live: LivePage): void {
    if (this.#watched.has(live)) return
    this.#watched.add(live)
    const { session, targetId } = live.guest
    const setLeaving = (isLeaving: boolean) => {
      if (isLeaving) this.#leaving.add(live)
      else this.#leaving.delete(live)
      this.#check(page)
    }
    session.on('Page.frameStartedNavigating', ({ frameId, url }) => {
      if (frameId === targetId && namesReservedHost(url)) setLeaving(true)
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === targetId) setLeaving(false)
    })
    live.frames.on('committed', ({ isMainFrame }) => isMainFrame && setLeaving(false))
    session.onEnd(() => this.#check(page))
  }
}
