import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { swallow } from '../debug.ts'
import type { PageMemory, ToFrame } from '../inPage/wire.ts'
import type { Rectangle } from '../inWindow/wire.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import type { PageContext } from './context.ts'
import { navigate, readHistory, withNext } from './history.ts'
import type { LivePage } from './livePage.ts'
import { recallAtLoad, remember } from './memory.ts'
import type { Raise } from './navigation.ts'
import type { PageView } from './pageView.ts'
import { restoreHistory } from './restoreHistory.ts'
import { type RunningPage, runPage } from './runningPage.ts'
import { interruptIfHung } from './unload.ts'

/** A load that brings no page never arrives. One whose server is slow may still. */
const ARRIVAL_LIMIT = 10_000

export interface Resident {
  page: PageView
  bounds(): Rectangle
  standing: ReadonlyMap<string, ToFrame>
  /** The web address that it is sent to right after it was made. */
  firstAddress: string | undefined
  /** As long as it is empty, a window that still loads comes first. */
  canWait: boolean
  raise: Raise
  /** Gives a new guest what the page has set. */
  dress(live: RunningPage): void
  /** The guest is gone with its window or with the engine. */
  onLost(): void
}

/**
 * Where a page lives: in the engine, as an element of one window. An element cannot move, so a page that another
 * window shows gets a new one there, with its history and what the user had typed.
 */
export class Residence {
  readonly #context: PageContext
  readonly #resident: Resident
  #window: NativeWindow
  #opening: Promise<RunningPage> | undefined
  /** The engine's page, if it is there already. */
  running: RunningPage | undefined
  /** As of the last navigation. */
  history: NavigationHistory = { activeIndex: -1, entries: [] }
  /** While no window shows the page: what it held, which comes back with it. */
  #memory: PageMemory | undefined
  #arrival: Promise<void> | undefined
  #arrive = () => {}

  constructor(context: PageContext, resident: Resident, window: NativeWindow) {
    this.#context = context
    this.#resident = resident
    this.#window = window
  }

  /** The engine's page, as soon as it is there. */
  get page(): Promise<RunningPage> {
    return this.#opening ?? Promise.reject(new Error('The page is in no window'))
  }

  get isOpen(): boolean {
    return this.#opening !== undefined
  }

  get memory(): PageMemory | undefined {
    return this.#memory
  }

  isIn(window: NativeWindow): boolean {
    return this.isOpen && this.#window === window
  }

  open(make = () => this.#make()): void {
    this.#await(make().then(live => this.#start(live)))
  }

  #await(opening: Promise<RunningPage>): void {
    this.#opening = opening
    opening.catch(error => {
      if (this.#opening !== opening) return
      if (!this.#window?.isClosed && !this.#window?.isClosing)
        console.warn('A page could not be made:', error)
      this.#lose()
    })
  }

  /** Gives the page a history with the address that it is to show. What is asked of it meanwhile waits for that. */
  restore(history: NavigationHistory, memory?: PageMemory): void {
    this.history = history
    this.#memory = memory
    const { running } = this
    if (!running) return
    this.running = undefined
    this.#await(this.#settle(running))
  }

  /** Leaves the engine's page behind, which hangs, for a new one with this history. Settles when it is gone. */
  renew(history: NavigationHistory): Promise<void> {
    const { running } = this
    if (!running) return Promise.resolve()
    running.navigation.isHushed = true
    this.history = history
    this.running = undefined
    const making = this.#make()
    this.open(() => making)
    const end = () => this.#context.livePages.end(running, true)
    return making.then(end, end)
  }

  moveTo(window: NativeWindow): void {
    const before = this.#opening
    this.#window = window
    this.running = undefined
    this.open(async () => {
      const old = await before?.catch(swallow)
      if (!old) return this.#make()
      const { isQuiet } = old.navigation
      old.navigation.isHushed = true
      if (!isQuiet) {
        if (!this.isArriving) {
          this.history = await readHistory(old.guest).catch(() => this.history)
          // An address alone would not bring what a form was sent for.
          const nextAddress = old.departure.sentForms.hasAnswer ? undefined : old.navigation.nextAddress
          if (nextAddress !== undefined) this.keepAddress(nextAddress)
        }
        // Until a load has ended, the engine holds back what is asked of the page.
        old.guest.session.tell('Page.stopLoading')
        this.#memory = await remember(old, true)
      }
      try {
        return await this.#make()
      } finally {
        this.#part(old)
      }
    })
  }

  /** The engine's history is not the page's until the active entry of a restored one is there. */
  get isArriving(): boolean {
    return this.#arrival !== undefined
  }

  async whenArrived(): Promise<void> {
    while (this.#arrival) await this.#arrival
  }

  /** The active entry of a history that was put back begins to load. */
  expect(history: NavigationHistory): void {
    this.history = history
    // Whoever waits for an entry that this one has overtaken waits for this one.
    this.#arrive()
    this.#arrival = new Promise(resolve => {
      const timer = setInterval(() => {
        if (this.running?.navigation.nextAddress === undefined) this.#arrive()
      }, ARRIVAL_LIMIT).unref()
      this.#arrive = () => {
        clearInterval(timer)
        this.#arrival = undefined
        resolve()
      }
    })
  }

  /** The element goes with its window. The page has its last word before that. */
  async leave(mayComeBack: boolean): Promise<void> {
    const page = this.running
    if (!page) return
    // A page that stands still tells nothing, nor do the others of its process.
    await page.dialogs.close().catch(swallow)
    // With the last window all pages end.
    const areOthersSilent = async () => mayComeBack && this.#context.livePages.areOthersSilent(page)
    await interruptIfHung(page.guest.session, areOthersSilent)
    const memory = await remember(page)
    // Another window can have taken it meanwhile.
    if (this.running !== page) return
    this.#memory = memory
    page.navigation.isHushed = true
    this.#lose()
    await this.#context.livePages.retire(page)
  }

  /** The address is loaded when the page is next shown. */
  keepAddress(url: string): void {
    this.history = withNext(this.history, url)
    this.#memory = undefined
  }

  end(): void {
    const opening = this.#opening
    this.#opening = undefined
    this.running = undefined
    opening?.then(page => this.#part(page)).catch(swallow)
  }

  async #part(page: RunningPage): Promise<void> {
    await page.dialogs.close().catch(swallow)
    await this.#context.livePages.end(page)
  }

  async #make(): Promise<LivePage> {
    const { page, bounds, standing, firstAddress, canWait } = this.#resident
    const window = this.#window
    const isEmpty = this.history.entries.length === 0
    if (canWait && isEmpty) await window.whenAtRest()
    return this.#context.livePages.open(window, {
      partition: page.partition,
      bounds: bounds(),
      standing,
      firstAddress: isEmpty ? firstAddress : undefined,
    })
  }

  async #start(live: LivePage): Promise<RunningPage> {
    const { page, raise, dress } = this.#resident
    const running = runPage(this.#context, page, live, raise, history => {
      this.history = history
      this.#arrive()
    })
    live.guest.session.onEnd(() => {
      if (this.running === running) this.#lose()
    })
    dress(running)
    return this.#settle(running)
  }

  async #settle(running: RunningPage): Promise<RunningPage> {
    if (this.history.entries.length > 0) await this.#bringBack(running)
    if (!running.guest.session.isOpen) throw new Error('The page went with its window')
    this.running = running
    return running
  }

  async #bringBack(running: RunningPage): Promise<void> {
    const { guest, navigation } = running
    const memory = this.#memory
    this.#memory = undefined
    const beforeLoad = () => {
      this.expect(this.history)
      navigation.isHushed = false
      navigation.tellAtOnce('history-changed')
      if (memory) recallAtLoad(running, memory)
    }
    navigation.isHushed = true
    try {
      await restoreHistory(guest, this.history, memory, beforeLoad)
    } catch {
      const active = this.history.entries[this.history.activeIndex]
      beforeLoad()
      if (active) navigate(guest, active.url).catch(swallow)
    }
  }

  #lose(): void {
    this.#opening = undefined
    this.running = undefined
    this.#resident.onLost()
  }
}
