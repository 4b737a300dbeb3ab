import { setTimeout as sleep } from 'node:timers/promises'
import { ABORTED } from '../../messages/tabs/pageEvents.ts'
import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { isForOtherProgram, isScript, withoutFragment, withoutViewSource } from '../addresses.ts'
import { swallow } from '../debug.ts'
import type { PageMemory } from '../inPage/wire.ts'
import type { PageRequest } from '../requests.ts'
import { withinLimit } from '../timeLimit.ts'
import { listenForAnswer, watchConnection } from './connection.ts'
import type { PageContext } from './context.ts'
import type { PageEvents } from './events.ts'
import { isFirstPage } from './guest.ts'
import {
  goToEntry,
  isRequested,
  leadOn,
  loadFromWithin,
  navigate,
  readHistory,
  replaceEntry,
  withNext,
} from './history.ts'
import { awaitedFrom, type Memory } from './memory.ts'
import type { Navigation } from './navigation.ts'
import type { PageView } from './pageView.ts'
import { loadPastWorker } from './reload.ts'
import type { Residence } from './residence.ts'
import type { RunningPage } from './runningPage.ts'
import { hangs, isPrinting, makesWay, whenAwake } from './unload.ts'

/** The user may be asked first whether to leave the page. */
const BEGINNING_LIMIT = 1000
/** For so long the page before goes without the keyboard when the next one is on its way, whose server may be slow. */
const HANDOVER_LIMIT = 1000

/** When a page is there, the answer to the call that has loaded it is, too, but on a busy computer. */
const FORGOTTEN_AFTER = 2000

/** Between two pages the engine can't say it, for as long as the one before hangs. */
const HISTORY_LIMIT = 1000

/** How a site fails that speaks no HTTPS, or none that is safe. The engine has no better word for most such faults. */
const WITHOUT_HTTPS = new Set([
  'Failed',
  'TimedOut',
  'ConnectionClosed',
  'ConnectionReset',
  'ConnectionRefused',
])

/** From the page's history to the one that it has at its next page, if there is one. */
type Way = (history: NavigationHistory) => NavigationHistory | undefined

const wayBy =
  (offset: number): Way =>
  ({ activeIndex, entries }) =>
    entries[activeIndex + offset] && { activeIndex: activeIndex + offset, entries }

const isForPage = (url: string) => URL.canParse(url) && !isForOtherProgram(url)

/** As the engine asks for an address. */
function requested(url: string): string {
  const address = withoutViewSource(url)
  return URL.canParse(address) ? withoutFragment(new URL(address).href) : address
}

const overHttp = (url: string) => url.replace(/^(view-source:)?https:/, '$1http:')

/** What a page loads: addresses, the entries of its history, and itself anew. */
export class PageLoads {
  readonly #context: PageContext
  readonly #page: PageView
  readonly #residence: Residence
  readonly #loadsAtOnce: boolean
  #asked = 0
  /** An address that is asked for over HTTPS on the off chance, until its page is there. */
  #guess: string | undefined
  /** Counts what the user asks of the loads: a try over HTTP that was meant for an earlier one is given up. */
  #usersTurn = 0
  /** The user has stopped the last load. Its end can be told before that of the try over HTTPS. */
  #isStopped = false
  /** The last request that was sent on over HTTP. */
  #goneOn = ''
  /** The last guess whose site could not be had over HTTP either. It says nothing about HTTPS. */
  #lost: string | undefined
  /**
   * A step of the user's through the history, or what takes the place of a failed load, until the engine has begun it. It
   * could take the two in the other order.
   */
  #beginning: Promise<unknown> | undefined
  /** Counts how often the user has left the page, or stayed after all. */
  #departures = 0
  /** Whether the page hangs that the user leaves. */
  #isHung = Promise.resolve(false)
  #onArrival = () => {}
  #arrival = this.#nextArrival()
  /** Until the first address that was asked for is there, and after a crash until the next one is. */
  firstDocument: Promise<void> | undefined

  /** `loadsAtOnce` is for a page that has its first address from the start. */
  constructor(context: PageContext, page: PageView, residence: Residence, loadsAtOnce: boolean) {
    this.#context = context
    this.#page = page
    this.#residence = residence
    this.#loadsAtOnce = loadsAtOnce
    page.on('render-process-gone', () => this.awaitFirstDocument())
    page.on('did-navigate', () => {
      this.#isHung = Promise.resolve(false)
      // The page before can tell of itself late.
      if (!this.isSent) this.#guess = undefined
    })
    for (const name of ['did-navigate', 'did-stop-loading'] as const) {
      page.on(name, () => {
        this.#onArrival()
        this.#arrival = this.#nextArrival()
      })
    }
  }

  /** Settles when the next page is there, or no longer on its way. */
  #nextArrival(): Promise<true> {
    return new Promise(resolve => {
      this.#onArrival = () => resolve(true)
    })
  }

  /** Whether the program sends the page somewhere now, and not the page itself. */
  get isSent(): boolean {
    return this.#asked > 0
  }

  get isLoading(): boolean {
    return this.isSent || (this.#residence.running?.navigation.isLoading ?? false)
  }

  /** What the page has been sent to, until the engine has it. The page before is still there. */
  get #awaited(): string | undefined {
    const { nextAddress = '' } = this.#residence.running?.navigation ?? {}
    return this.isSent && isRequested(nextAddress) ? nextAddress : undefined
  }

  /** Takes the place of a page that could not be had, unless the user goes on from there. */
  async loadInstead(url: string): Promise<void> {
    await this.#beginning
    this.#beginning = this.#load(url, true)
    await this.#beginning
  }

  /** With `isGuess` the site may speak only HTTP. */
  load(url: string, isGuess = false): Promise<void> {
    this.#usersTurn++
    this.#guess = isGuess ? requested(url) : undefined
    return this.#load(url, false)
  }

  /**
   * Where a request goes on that has failed: its site may speak only HTTP. The page before is still there meanwhile, and
   * the user can stop the load or go back as with any other.
   */
  goOnOverHttp({ id, url }: PageRequest, reason: string): string | undefined {
    const { running } = this.#residence
    // The site may send its visitors on to HTTPS.
    const isOver = id === this.#goneOn
    if (isOver) this.#lost = this.#guess
    if (!running || isOver || url !== this.#guess || !WITHOUT_HTTPS.has(reason)) return undefined
    this.#goneOn = id
    const address = overHttp(url)
    running.navigation.nextAddress = address
    if (!this.#isStopped) this.#page.emit('https-missing', url)
    return address
  }

  /** The engine drops the try over HTTPS for it. */
  async #askOverHttp(url: string, turn: number): Promise<void> {
    const isAwaited = requested(this.#awaited ?? '') === this.#guess
    if (!isAwaited || this.#guess !== requested(url) || turn !== this.#usersTurn) return
    this.#page.emit('https-missing', this.#guess)
    await this.#load(overHttp(url), false, () => turn === this.#usersTurn)
  }

  /** Takes the place of a page that is the same to the user, and `isInstead` that of one that could not be had. */
  async #load(url: string, isInstead: boolean, isWanted = () => true): Promise<void> {
    const turn = this.#usersTurn
    this.#isStopped = false
    if (isScript(url)) {
      console.warn('A page was not sent to a "javascript:" address')
      return
    }
    if (this.#page.isDestroyed) return
    if (!this.#residence.isOpen) {
      this.#residence.keepAddress(url)
      return
    }
    if (this.#page.url === '') this.awaitFirstDocument()
    this.#asked++
    try {
      const running = await this.#residence.page
      const { hasFailed, awaitsDocument, failure } = running.navigation
      // The user has gone on.
      if (isInstead && (!failure || (hasFailed && awaitsDocument))) return
      const next = ({ activeIndex, entries }: NavigationHistory) => {
        const isSame = entries[activeIndex]?.url === url
        return withNext({ activeIndex: isSame ? activeIndex - 1 : activeIndex, entries }, url)
      }
      if (!isInstead && isForPage(url) && (await this.#isOvertaking(running))) {
        await this.#goOn(next)
        return
      }
      // Until the page has come, an engine that is started anew would leave it empty.
      if (this.#loadsAtOnce && this.#residence.history.entries.length === 0) this.#residence.keepAddress(url)
      await this.#page.whenReady()
      const mayLeave = await this.#leave(running, next)
      const isTakenBack = this.#isStopped && !isInstead && turn !== this.#usersTurn
      if (!mayLeave || isTakenBack) {
        this.#tellStopped(url)
        return
      }
      if (this.#guess !== undefined && this.#guess === requested(url)) {
        const { host } = new URL(this.#guess)
        const onSilence = () => this.#askOverHttp(url, turn).catch(swallow)
        await watchConnection(this.#context.engine, running.guest.targetId, host, onSilence)
      }
      if (!isWanted()) return
      if (!(await this.#begin(running, url, isInstead))) this.#onRefused(url)
    } catch {
      // An address that is none is refused before any load begins.
      if (!URL.canParse(url)) this.#refuse(url, -300, 'ERR_INVALID_URL')
    } finally {
      this.#asked--
    }
  }

  /**
   * Loads an address as the next entry of the history, or in place of the active one if that is the same page to the
   * user. False when the engine refuses it.
   */
  async #begin(running: RunningPage, url: string, isInstead: boolean): Promise<boolean> {
    const { guest, navigation, departure } = running
    const { originalOf } = this.#context
    const go = () => navigate(guest, url, !this.#awaitsFirstPage)
    const originalAddress = (address: string) => originalOf(address)?.url ?? address
    const replacesFailed = isInstead && navigation.hasFailed
    if (replacesFailed && departure.sentForms.hasAnswer) {
      await loadFromWithin(guest, url, 'assign')
      return true
    }
    if (!replacesFailed && !originalOf(url) && !originalOf(this.#page.url)) return go()

    const history = await this.getNavigationHistory()
    if (!isInstead && this.#retryForm(running, url, history)) return true
    const { activeIndex, entries } = history
    const isSamePage = originalAddress(entries[activeIndex]?.url ?? '') === originalAddress(url)
    if (!replacesFailed && !isSamePage) return go()

    // What the user does until the error page is there is meant for that page.
    if (this.#addressToRetry(url) !== undefined)
      this.#residence.expect({ activeIndex, entries: entries.with(activeIndex, { url, title: '' }) })
    if (replacesFailed && originalOf(url)) {
      await loadFromWithin(guest, url, 'replace')
      return true
    }
    return (await replaceEntry(guest, url, navigation.awaitsDocument)) || go()
  }

  /** Only the entry of a form keeps what was sent. Its error page comes after it, and another try goes back to it. */
  #retryForm(running: RunningPage, url: string, { activeIndex, entries }: NavigationHistory): boolean {
    if (this.#addressToRetry(this.#page.url) !== url || entries[activeIndex - 1]?.url !== url) return false
    // The cache may hold an empty answer. This ends only when the page is there.
    loadPastWorker(this.#context.engine, running, () => goToEntry(running.guest, -1), true).catch(swallow)
    return true
  }

  /** Whoever reloads a page that tells of a failure wants another try. */
  #addressToRetry(url: string): string | undefined {
    const original = this.#context.originalOf(url)
    return original?.isMissing ? original.url : undefined
  }

  /** A reload would load the empty page anew, and end the load that the user waits for. */
  get #awaitsFirstPage(): boolean {
    const isEmpty = isFirstPage(this.#page.live?.frames.main?.url ?? '')
    return isEmpty && (this.isLoading || this.firstDocument !== undefined)
  }

  reload(): Promise<void> {
    return this.#reload(running => {
      const { guest, frames } = running
      return this.#loadAgain(running, frames.main?.url, () => guest.command('reload'))
    })
  }

  reloadIgnoringCache(): Promise<void> {
    return this.#reload(running =>
      loadPastWorker(this.#context.engine, running, () => running.guest.command('reload'), true),
    )
  }

  /** A service worker would send a form again before the user could be asked. */
  async #loadAgain(running: RunningPage, url = '', load: () => Promise<void>): Promise<void> {
    const { engine, mayBePosted } = this.#context
    if (!mayBePosted(url)) return load()
    // It ends only when the page is there.
    loadPastWorker(engine, running, load).catch(swallow)
  }

  async #reload(loadAnew: (running: RunningPage) => Promise<void>): Promise<void> {
    this.#usersTurn++
    this.#isStopped = false
    const running = await this.#residence.page.catch(swallow)
    const { activeIndex, entries } = this.#residence.history
    // An error page comes at once. A reload of the page whose place it takes would add an entry.
    if (this.#addressToRetry(entries[activeIndex]?.url ?? '') !== undefined)
      await this.#residence.whenArrived()
    if (!running || this.#awaitsFirstPage || running.navigation.isComing) return
    const awaited = this.#awaited
    if (awaited !== undefined) {
      // The engine's reload would be one of the page before, and it drops a second load of the same.
      await running.guest.session.send('Page.stopLoading')
      return this.#load(awaited, false)
    }
    // An address alone would not bring again what a form was sent for.
    const way: Way = history => (running.departure.sentForms.hasAnswer ? undefined : history)
    if (!(await this.#leave(running, way))) return
    // The load before has not begun yet. It would take this one's way, and leave it to show the error page again.
    if (running.guest.detour.isAhead) return
    let address = this.#addressToRetry(this.#page.url)
    if (address !== undefined && this.#retryForm(running, address, await this.getNavigationHistory())) return
    if (this.#lost !== undefined && address === overHttp(this.#lost)) this.#guess = address = this.#lost
    leadOn(running.guest, address)
    await loadAnew(running)
  }

  async getNavigationHistory(): Promise<NavigationHistory> {
    const { history, running, isArriving } = this.#residence
    if (!running || isArriving) return history
    return (await withinLimit(readHistory(running.guest), HISTORY_LIMIT)) ?? this.#residence.history
  }

  async restoreHistory(
    history: NavigationHistory,
    isGuess = false,
    memory?: Memory | PageMemory,
  ): Promise<void> {
    this.#guess = isGuess ? requested(history.entries[history.activeIndex]?.url ?? '') : undefined
    this.awaitFirstDocument()
    // Until the last step of this, the engine knows of no load.
    this.#asked++
    try {
      this.#residence.restore(history, await memory)
      await this.#residence.page.catch(swallow)
    } finally {
      this.#asked--
    }
  }

  goToOffset(offset: number): Promise<void> {
    // The user takes back the address that they have entered.
    if (offset < 0 && this.#awaited !== undefined) return this.stay()
    const step = withinLimit(this.#beginning, BEGINNING_LIMIT).then(() => this.#goTo(offset))
    this.#beginning = step.catch(swallow)
    return step
  }

  /** The page that was there stays. */
  stop(): Promise<void> {
    return this.#keepPage(({ isComing }) => !isComing)
  }

  /** Keeps the page that is there, in place of an address that is on its way. */
  stay(): Promise<void> {
    return this.#keepPage(({ nextAddress }) => this.#page.url !== '' && nextAddress !== undefined)
  }

  async #keepPage(canEnd: (load: Navigation) => boolean): Promise<void> {
    this.#usersTurn++
    this.#isStopped = true
    const running = await this.#residence.page.catch(swallow)
    if (!running) return
    if (await this.#isHeldUp()) {
      // One that hangs from its first line on has not told of itself, and gives way after all.
      const { history } = this.#residence
      if (history.entries.length > 0) await this.#page.renew(history)
      return
    }
    const { guest, navigation, departure } = running
    if (!canEnd(navigation)) return
    // Of a history that was put back, only the pages before it can be had at once.
    if (this.#residence.history.activeIndex > 0 && (await this.#isOvertaking(running)))
      return this.#goOn(wayBy(-1))
    const { nextAddress, isComing } = navigation
    // Too late where the page hangs only in its last words: it goes all the same.
    if (!isComing) this.#departures++
    const isTold = departure.isAtServer
    await guest.command('stop')
    // The engine says nothing of a load that still waits for the page before.
    if (nextAddress !== undefined && !isTold) this.#tellStopped(nextAddress)
  }

  /** Whether the next page is there, and waits for the last word of one that hangs. That one can only be had anew. */
  async #isHeldUp(): Promise<boolean> {
    return this.#residence.running?.navigation.isComing === true && this.#isHung
  }

  #tellStopped(url: string): void {
    this.#page.emit('did-fail-load', ABORTED, 'ERR_ABORTED', url, true)
  }

  async #goTo(offset: number): Promise<void> {
    const running = await this.#residence.page
    if (offset < 0 && (await this.#isHeldUp())) return this.stay()
    const next = wayBy(offset)
    if (await this.#isOvertaking(running)) {
      if (offset < 0) await this.#goOn(next)
      return
    }
    await this.#residence.whenArrived()
    const { activeIndex, entries } = await this.getNavigationHistory()
    // Whoever goes nowhere leaves no question of the page behind.
    const entry = entries[activeIndex + offset]
    if (offset === 0 || !entry || !(await this.#leave(running, next, offset))) return
    const go = () => goToEntry(running.guest, offset)
    await this.#loadAgain(running, entry.url, go)
  }

  /** Whether the last address of a history that was put back is still on its way. Its server may never answer. */
  async #isOvertaking({ guest, navigation }: RunningPage): Promise<boolean> {
    if (!this.#residence.isArriving) return false
    // The engine tells of a load that has begun before it answers what comes after it.
    await readHistory(guest)
    return isRequested(navigation.nextAddress ?? '')
  }

  /** The engine has no entry for that address yet, and would lose it from the history. */
  async #goOn(way: Way): Promise<void> {
    // The user can have gone on a moment before, and goes on from there.
    while (!this.#residence.running) await this.#residence.page
    const { history, running } = this.#residence
    const next = way(history)
    if (next) this.#residence.restore(next, awaitedFrom(running, next.activeIndex - history.activeIndex))
    await this.#residence.page
  }

  /** Settles when the page that the program sends for now is there, or won't come soon. */
  async whenThere(): Promise<void> {
    if (!this.isSent && !(await this.#isHeldUp())) return
    const { running } = this.#residence
    const arrival = this.#arrival
    if ((await withinLimit(arrival, HANDOVER_LIMIT)) || !running) return
    // One that hangs, or stands still in its debugger, would not pass on the keys with which the user wants to stay.
    const mayHang = running.devTools.isOpen || (await this.#isHung)
    if (mayHang) await Promise.race([arrival, whenAwake(running.guest)])
  }

  awaitFirstDocument(): void {
    this.firstDocument ??= new Promise(resolve => {
      this.#page.once('did-navigate', () => {
        this.firstDocument = undefined
        resolve()
      })
    })
  }

  /** Every way out of a page begins so; `offset` is for one within the history. False when the user stays. */
  async #leave(running: RunningPage, way: Way, offset?: number): Promise<boolean> {
    if (!(await running.departure.isAllowed(offset))) return false
    this.#seeOff(running, way).catch(swallow)
    return true
  }

  /** The load waits for the old page's last word, for ever if that one hangs. */
  async #seeOff(running: RunningPage, way: Way): Promise<void> {
    const { engine, livePages } = this.#context
    const { guest, navigation, dialogs, devTools, departure } = running
    const turn = ++this.#departures
    const stopListening = listenForAnswer(engine, guest, () => navigation.noteAnswer())
    // Asked at once: a load that has begun holds back the answer.
    if (!navigation.awaitsDocument && !this.#awaitsFirstPage) this.#isHung = hangs(guest.session)
    const isHung = await this.#isHung
    const next = {
      isAwaited: () => turn === this.#departures && (this.isSent || navigation.awaitsDocument),
      // A page that stands still in its debugger answers, and can be left.
      isHeldUp: () =>
        departure.isAtServer || dialogs.isOpen || isPrinting(running) || (devTools.isOpen && !isHung),
      arrivalTime: () => navigation.arrivalTime,
    }
    const isGone = await makesWay(guest, isHung, next, () => livePages.areOthersSilent(running))
    stopListening()
    if (isGone && !(await this.#isForgotten(running))) return
    // One that hangs from its first line on has not told of itself yet.
    const history = way(await this.getNavigationHistory())
    if (history && turn === this.#departures && this.#residence.running === running)
      await this.#page.renew(history)
  }

  /** A page that was on its way before can still come, and the engine never begins what it was asked for just then. */
  async #isForgotten({ navigation, departure }: RunningPage): Promise<boolean> {
    if (this.isSent) await sleep(FORGOTTEN_AFTER)
    return this.isSent && !navigation.awaitsDocument && !departure.isAtServer
  }

  /** The engine loads nothing from this scheme, and says no more about it. */
  #onRefused(url: string): void {
    if (!isForOtherProgram(url)) {
      this.#refuse(url, -301, 'ERR_DISALLOWED_URL_SCHEME')
      return
    }
    this.#context.questions.ask('otherApplication', undefined, this.#page, url)
    // The page that was there stays, and has its address again.
    this.#tellStopped(url)
  }

  #refuse(url: string, code: number, reason: string): void {
    const { running } = this.#residence
    const failure: PageEvents['did-fail-load'] = [code, reason, url, true]
    if (running) running.navigation.failure = failure
    this.#page.emit('did-fail-load', ...failure)
  }
}
