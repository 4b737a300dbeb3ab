import { STATUS_CODES } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { ABORTED, standInTitle } from '../../messages/tabs/pageEvents.ts'
import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { swallow } from '../debug.ts'
import { fromEngineAddress, isInternalAddress } from '../internalPages.ts'
import type { GuestEvent } from '../inWindow/guestWire.ts'
import { isLocalAddress } from '../localFiles.ts'
import { withinLimit } from '../timeLimit.ts'
import type { PageEvents } from './events.ts'
import type { FrameDocument } from './frames.ts'
import { isFirstPage, startedAddress } from './guest.ts'
import { entryOf, readHistory } from './history.ts'
import type { LivePage } from './livePage.ts'
import { inOrder } from './order.ts'

export type Raise = <Name extends keyof PageEvents>(name: Name, ...args: PageEvents[Name]) => void

/** A page that hangs from its first line on is shown without its status. */
const STATUS_LIMIT = 2000
/** Stands in for the status of a page that no server answered. */
const NO_STATUS = -1
const HISTORY_DELAY = 300
const AT_ONCE = 20
const RESET_TRIES = 10
const RESET_PAUSE = 100
/** The engine lets a step refuse a request only with a few reasons, and a missing file is not among them. */
const FAILED = -2
/** Of a form's page that the history no longer has. */
const CACHE_MISS = -400
/**
 * A call that meets the next load is run in the page which that one brings. The engine may still be writing its page, so
 * that emptying it would not last.
 */
const HIDE_ERROR_PAGE = `if (location.protocol === 'chrome-error:') {
  const hidden = new CSSStyleSheet()
  hidden.replaceSync(':root { display: none !important }')
  document.adoptedStyleSheets = [hidden]
}`
const FILE_NOT_FOUND = { code: -6, reason: 'ERR_FILE_NOT_FOUND' }

/** Turns what the engine says of a guest's loads into the page's events. Silent until the first real load. */
export class Navigation {
  readonly #live: LivePage
  readonly #mayBePosted: (url: string) => boolean
  readonly #raise: Raise
  readonly #onHistory: (history: NavigationHistory) => void
  readonly #inOrder = inOrder()
  #hasBegun: boolean
  /** While a history is filled, and once the page goes on elsewhere. */
  isHushed = false
  /** The empty page that a history was filled with is still there, in place of what the user saw. */
  #showsStandIn = false
  #isLoading = false
  /** A load has begun whose document is not there yet: until then the engine holds back our calls to the page. */
  awaitsDocument = false
  /** When the next page was answered, until it is there. To stop its load now would only leave it empty. */
  #answeredAt: number | undefined
  #newAddress: string | undefined
  /** The engine's own error page is there, and is not shown. */
  hasFailed = false
  /** The last load that failed, until a page has come after it. */
  failure: PageEvents['did-fail-load'] | undefined
  /** Whether the next load, or the present one, is that of a program which is told of a failure itself. */
  #outsideLoad: 'next' | 'present' | undefined
  /** Which of the events of the present document's load were told. */
  #told = new Set<'dom-ready' | 'did-finish-load'>()
  /** The empty page that a guest starts on is nothing to go back to. */
  #hasBlankEntry: boolean
  #historyTimer: NodeJS.Timeout | undefined
  /** One that has gone may never give its status, and would hold back what is told of the next. */
  #onDocumentGone = () => {}
  /** The present document's status. What the document had to say before we could hear it has come by then. */
  #status: Promise<number | undefined> = Promise.resolve(undefined)
  #loads = 0

  constructor(
    live: LivePage,
    mayBePosted: (url: string) => boolean,
    raise: Raise,
    onHistory: (history: NavigationHistory) => void,
  ) {
    this.#live = live
    this.#mayBePosted = mayBePosted
    this.#raise = raise
    this.#onHistory = onHistory
    this.#hasBegun = live.isAdopted
    this.#hasBlankEntry = !live.isAdopted
    this.#watch()
  }

  get isLoading(): boolean {
    return this.#isLoading
  }

  get isComing(): boolean {
    return this.#answeredAt !== undefined
  }

  /** For how long the next page has been coming, in ms. */
  get arrivalTime(): number {
    return performance.now() - (this.#answeredAt ?? performance.now())
  }

  noteAnswer(): void {
    if (this.awaitsDocument) this.#answeredAt = performance.now()
  }

  /** Where the page is about to go, unless that is an entry of its history. */
  get nextAddress(): string | undefined {
    return this.awaitsDocument ? this.#newAddress : undefined
  }

  /** The engine does not tell of a redirect. */
  set nextAddress(address: string) {
    this.#newAddress = address
  }

  get isQuiet(): boolean {
    return this.isHushed || !this.#hasBegun
  }

  expectOutsideLoad(): void {
    this.#outsideLoad = 'next'
  }

  /** Whether the browser loads the next page for such a program: the load that is under way, or else the one to come. */
  get isOutsideLoad(): boolean {
    return this.#outsideLoad === (this.awaitsDocument ? 'present' : 'next')
  }

  /** Only the element knows of a load that failed. */
  onFailure(event: Extract<GuestEvent, { type: 'failed' }>): void {
    const { url, isMainFrame } = event
    if (isMainFrame && this.#outsideLoad) return
    const isFile = isLocalAddress(url) || isInternalAddress(url)
    const { code, reason } = event.code === FAILED && isFile ? FILE_NOT_FOUND : event
    const failure: PageEvents['did-fail-load'] = [code, reason, fromEngineAddress(url), isMainFrame]
    if (isMainFrame && code !== ABORTED) this.failure = failure
    if (!isMainFrame || code !== CACHE_MISS) this.tell('did-fail-load', ...failure)
    // Sends the form again, as the user has allowed, unless the user has gone on.
    else if (!this.hasFailed || !this.awaitsDocument) this.#live.guest.command('reload')
  }

  /** Raises an event after all that happened before. */
  tell: Raise = (name, ...args) => {
    if (!this.isQuiet) this.#inOrder(() => this.#raise(name, ...args))
  }

  /** For the user's keys and presses, which neither wait for a load nor fall silent with it. */
  tellAtOnce: Raise = (name, ...args) => this.#raise(name, ...args)

  #watch(): void {
    const { guest, frames } = this.#live
    const { session, targetId } = guest
    session.on('Page.frameStartedNavigating', started => {
      const { frameId, url, navigationType } = started
      const isMainFrame = frameId === targetId
      if (isMainFrame) this.#outsideLoad = this.#outsideLoad === 'next' ? 'present' : undefined
      // Told once more, and with the new address, when it has happened.
      if (navigationType === 'sameDocument' || navigationType === 'historySameDocument') return
      if (isMainFrame && !this.isHushed && !isFirstPage(url)) this.#hasBegun = true
      const address = startedAddress(guest, started)
      if (isMainFrame) {
        // This load waits for a page that has been answered before.
        if (!this.awaitsDocument) this.#answeredAt = undefined
        this.awaitsDocument = true
        this.#newAddress = navigationType === 'differentDocument' ? address : undefined
      }
      const mayBePosted = this.#mayBePosted(address)
      this.tell('did-start-navigation', address, false, isMainFrame, mayBePosted, this.isOutsideLoad)
    })
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId !== targetId) return
      this.#loads++
      this.#setLoading(true)
    })
    session.on('Page.frameStoppedLoading', async ({ frameId }) => {
      if (frameId !== targetId) return
      const isLeftEmpty = this.awaitsDocument && this.hasFailed
      const isLeftWithStandIn = this.awaitsDocument && this.#showsStandIn && !this.isHushed
      if (this.awaitsDocument) this.#answeredAt = undefined
      this.awaitsDocument = false
      // The load has become a download, for instance.
      if (isLeftWithStandIn) {
        this.#showsStandIn = false
        guest.command('reload')
      }
      // A small page has loaded before it has told its title.
      const load = this.#loads
      await this.#status
      if (load !== this.#loads) return
      this.#setLoading(false)
      // The load that was stopped has kept the error page away.
      if (!isLeftEmpty || !this.failure) return
      this.tell('did-fail-load', ...this.failure)
    })
    session.on('Page.domContentEventFired', () => this.#tellOnce('dom-ready'))
    session.on('Page.loadEventFired', () => this.#tellOnce('did-finish-load'))
    session.onEnd(() => clearTimeout(this.#historyTimer))
    frames.on('committed', (...args) => this.#onCommitted(...args))
    frames.on('found', (...args) => this.#onFound(...args).catch(swallow))
    frames.on('moved', document => this.#onMoved(document))
  }

  #tellOnce(name: 'dom-ready' | 'did-finish-load'): void {
    const isWithoutDocument = !this.#live.frames.main
    if (isWithoutDocument || this.#told.has(name) || (name === 'did-finish-load' && this.hasFailed)) return
    this.#told.add(name)
    this.tell(name)
  }

  /** Tells what a document has been through before we could listen. */
  async #onFound(document: FrameDocument, isError: boolean, status: Promise<number>): Promise<void> {
    this.#setLoading(true)
    this.#onCommitted(document, isError, status)
    await status
    const state = await this.#live.frames.evaluate(document, 'document.readyState')
    if (state !== 'loading') this.#tellOnce('dom-ready')
    if (state !== 'complete') return
    this.#tellOnce('did-finish-load')
    this.#setLoading(false)
  }

  #setLoading(isLoading: boolean): void {
    if (isLoading === this.#isLoading) return
    this.#isLoading = isLoading
    this.tell(isLoading ? 'did-start-loading' : 'did-stop-loading')
    if (!isLoading && this.#hasBlankEntry && !this.isQuiet) this.#removeBlankEntry().catch(swallow)
  }

  /**
   * The reset keeps one entry only: what the page adds between our look and the reset would go with the empty one. So
   * it waits for the end of the load, in which many pages do that, and for a moment in which the answer comes at once.
   */
  async #removeBlankEntry(): Promise<void> {
    this.#hasBlankEntry = false
    const { guest } = this.#live
    for (let tries = 0; tries < RESET_TRIES; tries++) {
      const asked = performance.now()
      const { entries } = await readHistory(guest)
      if (entries.length !== 1) return
      if (performance.now() - asked < AT_ONCE) return guest.session.tell('Page.resetNavigationHistory')
      await sleep(RESET_PAUSE)
    }
  }

  #onCommitted({ isMainFrame, url }: FrameDocument, isError: boolean, status: Promise<number>): void {
    status.catch(swallow)
    if (!isMainFrame) {
      // A page with many frames tells of all in one.
      this.readHistorySoon()
      return
    }
    this.#onDocumentGone()
    this.awaitsDocument = false
    const { guest } = this.#live
    const { session } = guest
    guest.passedEntries.onDocument(url)
    this.hasFailed = isError
    if (!isError) this.failure = undefined
    const givesWay = isError && !this.#outsideLoad
    // The engine's own error page must not flash up before the browser's.
    if (givesWay) session.tell('Runtime.evaluate', { expression: HIDE_ERROR_PAGE })
    this.#told.clear()
    this.#showsStandIn = this.isHushed && !isFirstPage(url)
    if (this.isQuiet) {
      // Whoever fills the history takes that entry out.
      if (!isFirstPage(url)) this.#hasBlankEntry = false
      return
    }
    // The page has gone back further than Chromium would let it.
    if (isFirstPage(url)) {
      session.tell('Runtime.evaluate', { expression: 'history.forward()' })
      return
    }
    const isGone = new Promise<number>(resolve => {
      this.#onDocumentGone = () => resolve(0)
    })
    this.#status = withinLimit(Promise.race([status.catch(() => 0), isGone]), STATUS_LIMIT)
    this.#inOrder(async () => {
      const deadline = Date.now() + STATUS_LIMIT
      const code = await this.#status
      const history = await withinLimit(readHistory(guest).catch(swallow), deadline - Date.now())
      if (history) this.#onHistory(history)
      this.#answeredAt = undefined
      if (givesWay) return
      const entry = history && entryOf(url, history)
      const address = entry?.url ?? url
      this.#raise('did-navigate', address, code || NO_STATUS, STATUS_CODES[code ?? 0] ?? '')
      // The engine knows that of a page which was here before. Any other may take long to tell its own.
      this.#raise('page-title-updated', entry?.title || standInTitle(address), Boolean(entry?.title))
      if (code === undefined || isError) this.tellOfStandstill().catch(swallow)
    })
  }

  /** A page that hangs or asks something, or the engine's own, does not say what it is. The engine knows. */
  async tellOfStandstill(): Promise<void> {
    const { guest, frames } = this.#live
    const history = await readHistory(guest)
    const { main } = frames
    const entry = main ? entryOf(main.url, history) : history.entries[history.activeIndex]
    if (entry && !main) {
      // A new window has not even told of its first document.
      this.#onHistory(history)
      this.tell('did-navigate', entry.url, NO_STATUS, '')
    }
    if (entry?.title) this.tell('page-title-updated', entry.title, true)
  }

  #onMoved({ isMainFrame, url }: FrameDocument): void {
    this.tell('did-start-navigation', url, true, isMainFrame, false, false)
    this.tell('did-navigate-in-page', url, isMainFrame)
    if (!isMainFrame) return
    this.#live.guest.passedEntries.onAddress(url)
    // A history that is being filled is not the page's yet.
    if (!this.isHushed) this.readHistorySoon()
  }

  readHistorySoon(): void {
    clearTimeout(this.#historyTimer)
    this.#historyTimer = setTimeout(() => {
      readHistory(this.#live.guest)
        .then(this.#onHistory)
        .then(() => this.tell('history-changed'), swallow)
    }, HISTORY_DELAY)
  }
}
