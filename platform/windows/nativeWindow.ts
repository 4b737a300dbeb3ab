import { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { WindowKind } from '../../messages/define.ts'
import type { NoticeData, ToWindow, WindowQuestions } from '../../messages/index.ts'
import type { StartRecords } from '../../messages/windows/start.ts'
import { swallow } from '../debug.ts'
import { APP_ORIGIN, INVISIBLE_NAME } from '../engine/app.ts'
import type { Engine } from '../engine/engine.ts'
import { ENGINE_ENDED } from '../engine/process.ts'
import type { BoundKey } from '../inPage/wire.ts'
import type { GuestEvent } from '../inWindow/guestWire.ts'
import {
  BINDING,
  type FromPage,
  type Rectangle,
  type Size,
  START,
  type WindowState,
} from '../inWindow/wire.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'
import { dispatch } from '../router.ts'
import { windowManager } from '../services/windowManager.ts'
import { withinLimit } from '../timeLimit.ts'
import { Channel } from './channel.ts'
import { decideLeaving } from './leaving.ts'
import { WindowFocus } from './windowFocus.ts'
import { type PlaceEvents, type PlaceOptions, WindowPlace } from './windowPlace.ts'

export type { Rectangle, WindowState } from '../inWindow/wire.ts'

export interface WindowOptions<Kind extends WindowKind = WindowKind> extends PlaceOptions {
  /**
   * A browser window without it. Another kind loads `<kind>/index.html` in place of the interface, and may send only
   * the messages of its kind.
   */
  kind?: Kind
  /** It gets the keyboard only when its page has loaded: until then the engine would lose all keys. */
  waitsForKeyboard?: boolean
  /** Asked at every load of the page, so that a page that loads again starts from the present. */
  startRecord(): StartRecords[NoInfer<Kind>] | Promise<StartRecords[NoInfer<Kind>]>
}

export interface WindowEvents extends PlaceEvents {
  /** It has a new page, whose document is not there yet. */
  page: []
  /** The page has loaded; again after a reload or a restart of the engine. */
  loaded: []
  focus: []
  blur: []
  /**
   * The user has gone to it from another window. "focus" also comes to one behind, when the page goes that had the
   * keyboard there last.
   */
  front: []
  closed: []
  theme: [isDark: boolean]
  control: [isHeld: boolean]
  reservedKey: [key: BoundKey]
  /** The user has told the engine to reload, which means the page that they see and not the interface round it. */
  reloadRefused: []
  guest: [id: string, event: GuestEvent]
}

/** Gets no line to the page when the window closes before. */
type Deliver = (channel: Channel | undefined) => void

/** A page that does not answer must not keep its window open. */
const CLOSE_LIMIT = 3000
const CRASH_PAUSE = 3000
/** The engine has told by then that it loads the page. */
const BEGINNING_LIMIT = 3000
/** So long a new page may go on being busy before what waits for its rest comes all the same. */
const BUSY_LIMIT = 500
const CLOSED = 'The window was closed'

/** In place of the document's own, as soon as that is there. */
const giveTitle = (title: string) => `new MutationObserver((_, observer) => {
  if (!document.title) return
  observer.disconnect()
  document.title = ${JSON.stringify(INVISIBLE_NAME + title)}
}).observe(document, { childList: true, subtree: true });`

/**
 * A top-level window with its interface page. The object exists from the moment it is asked for and outlives the
 * engine: messages sent early wait for the page, and a restarted engine shows the window where it was.
 */
export class NativeWindow extends EventEmitter<WindowEvents> {
  readonly id: number
  readonly kind: WindowKind
  mayClose = async (): Promise<boolean> => true
  /** The engine's own number for the window, once it is open. */
  engineId: number | undefined
  readonly #engine: Engine
  readonly #pageScript: string
  readonly #options: WindowOptions
  readonly #place: WindowPlace
  readonly #closeListeners = new Set<() => void | Promise<void>>()
  readonly #focus = new WindowFocus(
    () => this.#page?.session.send('Runtime.evaluate', { expression: '0' }),
    isHere => this.emit(isHere ? 'focus' : 'blur'),
  )
  #page: { session: Session; channel: Channel; targetId: string } | undefined
  /** Held while the page can't hear yet. */
  #early: Deliver[] | undefined = []
  #record: StartRecords[WindowKind] | undefined
  #recordScript = ''
  #onAskedToLeave = () => {}
  /** The document is the window's own, and not the empty one before it. */
  #hasDocument = false
  #isLoaded = false
  #isReloading = false
  #isClosing = false
  #isClosed = false
  #waitsForKeyboard: boolean

  constructor(engine: Engine, pageScript: string, id: number, options: WindowOptions) {
    super()
    this.#engine = engine
    this.#pageScript = pageScript
    this.id = id
    this.kind = options.kind ?? 'window'
    this.#options = options
    this.#waitsForKeyboard = options.waitsForKeyboard ?? false
    this.#place = new WindowPlace(engine, () => this.targetId, options)
    this.#place.on('state', (now, before) => this.emit('state', now, before))
    this.#place.on('resize', () => this.emit('resize'))
  }

  /** The native window's outer place on the screen. */
  get bounds(): Rectangle {
    return this.#place.bounds
  }

  /** Where it is when it is neither maximised, minimised nor in full screen. */
  get normalBounds(): Rectangle {
    return this.#place.normalBounds
  }

  get contentSize(): Size {
    return this.#place.contentSize
  }

  /** The part of the window's display that no panel covers; known once the page runs. */
  get workArea(): Rectangle | undefined {
    return this.#place.workArea
  }

  get state(): WindowState {
    return this.#place.state
  }

  /** The interface page, or a tab's page in this window, has the keyboard focus. */
  get isFocused(): boolean {
    return this.#focus.isHere
  }

  get isLoaded(): boolean {
    return this.#isLoaded
  }

  /** From the call of `close` on. */
  get isClosing(): boolean {
    return this.#isClosing
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  /** The protocol session of the interface page. */
  get session(): Session {
    return this.#open.session
  }

  get targetId(): string {
    return this.#open.targetId
  }

  /** Sends a message. One that comes before the page can hear it waits for the page. */
  send<Name extends keyof ToWindow>(name: Name, ...[data]: NoticeData<Name>): void {
    this.#whenHeard(channel => channel?.send({ type: 'notice', name, data }))
  }

  /** Asks the window and waits for its answer, which may be the user's. */
  ask<Name extends keyof WindowQuestions>(
    name: Name,
    data: WindowQuestions[Name]['data'],
  ): Promise<WindowQuestions[Name]['answer']> {
    return new Promise((resolve, reject) => {
      this.#whenHeard(channel => {
        if (channel) channel.ask(name, data).then(resolve as (value: unknown) => void, reject)
        else reject(new Error(CLOSED))
      })
    })
  }

  /** Settles when the page can hear; fails when the window closes before. */
  whenHeard(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#whenHeard(channel => (channel ? resolve() : reject(new Error(CLOSED))))
    })
  }

  /** Settles when the page has loaded and has nothing urgent left to do: at once in a window that is there already. */
  async whenAtRest(): Promise<void> {
    if (this.#isLoaded || this.#isClosed) return
    await new Promise<void>(resolve => {
      this.once('loaded', resolve)
      this.once('closed', resolve)
    })
    await this.#whenIdle().catch(swallow)
  }

  async setTitle(title: string): Promise<void> {
    await this.evaluate(`document.title = ${JSON.stringify(INVISIBLE_NAME + title)}`)
  }

  async focus(): Promise<void> {
    await this.#engine.browser.send('Target.activateTarget', { targetId: this.targetId })
  }

  /** Gives the keyboard to the interface page, away from the tab's page that has it. */
  async focusInterface(): Promise<void> {
    await this.evaluate(`{
      if (globalThis.corvellaWindow?.isPage(document.activeElement)) document.activeElement.blur()
      window.focus()
    }`)
  }

  setState(state: WindowState): Promise<void> {
    return this.#place.setState(state)
  }

  /** Fails when the window manager keeps the window maximised or minimised. */
  setBounds(bounds: Rectangle): Promise<void> {
    return this.#place.setBounds(bounds)
  }

  /** Runs a script in the interface page and gives its value. */
  async evaluate(expression: string, limit?: number): Promise<unknown> {
    return evaluate(this.session, { expression, userGesture: true }, limit)
  }

  /** Loads the interface anew. Its tab pages end with it. */
  async reload(): Promise<void> {
    const { session } = this.#open
    this.#beginAnew()
    this.#record = await this.#options.startRecord()
    this.#isReloading = true
    // For a crashed page the engine does these two, and then reports that they have failed.
    session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier: this.#recordScript })
    this.#addScripts(session).catch(swallow)
    // An empty page would only be empty again.
    if (this.#hasDocument) await session.send('Page.reload')
    else await session.send('Page.navigate', { url: this.#address })
  }

  /** What must happen before the window goes; a listener may take its time, up to a limit. */
  onClose(listener: () => void | Promise<void>): () => void {
    this.#closeListeners.add(listener)
    return () => this.#closeListeners.delete(listener)
  }

  /** The user closes it, unless they keep it for the work in its pages. */
  async closeForUser(): Promise<void> {
    if (!this.#isClosing && (await this.mayClose())) await this.close()
  }

  async close(): Promise<void> {
    if (this.#isClosing) return
    this.#isClosing = true
    await this.#place.readLast()
    const listeners = [...this.#closeListeners].map(async listener => listener())
    // What happens now is nothing to the user, who goes on in the window behind.
    windowManager.hide(this).catch(swallow)
    await withinLimit(Promise.allSettled(listeners), CLOSE_LIMIT)
    if (!this.#page) return this.#onClosed()
    await this.#engine.browser.send('Target.closeTarget', { targetId: this.targetId }).catch(swallow)
  }

  /** A tab's page tells that it got or lost the keyboard: the window has the focus with it. */
  setGuestFocus(guest: unknown, hasFocus: boolean): void {
    this.#focus.setPage(guest, hasFocus)
  }

  /** The host calls it when the window is made, and again when the engine was started anew. */
  async open(): Promise<void> {
    this.#beginAnew()
    try {
      this.#record = await this.#options.startRecord()
      const opening = this.#openPage()
      this.#engine.holdPages('document', opening)
      await opening
    } catch (error) {
      // An engine that died meanwhile is started again, and opens its windows then.
      console.warn('A window could not be opened:', error)
    }
  }

  #beginAnew(): void {
    this.#early ??= []
    // Each page begins as that of the window in front, which a window that comes back need not be.
    if (this.#isLoaded && !this.isFocused) this.emit('blur')
    this.#isLoaded = false
  }

  get #address(): string {
    return `${APP_ORIGIN}/${this.kind === 'window' ? '' : `${this.kind}/`}index.html`
  }

  async #openPage(): Promise<void> {
    const { browser } = this.#engine
    const { targetId } = await browser.send('Target.createTarget', {
      url: this.#address,
      newWindow: true,
      background: this.#waitsForKeyboard,
      ...this.#place.openAgain(),
    })
    // A browser window may well follow the one before it.
    if (this.kind !== 'window') this.#place.keepFirst(targetId).catch(swallow)
    const session = await this.#engine.attach(targetId)
    if (this.#isClosed) {
      browser.tell('Target.closeTarget', { targetId })
      return
    }
    this.#adopt(session, targetId)
    // The page answers no call before its document is there. This answer shows that those of `#adopt` have arrived.
    this.engineId = (await browser.send('Browser.getWindowForTarget', { targetId })).windowId
  }

  get #open(): { session: Session; targetId: string } {
    if (!this.#page) throw new Error('The window is not open')
    return this.#page
  }

  #adopt(session: Session, targetId: string): void {
    const channel = new Channel(session)
    this.#page = { session, channel, targetId }
    this.#hasDocument = false
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === BINDING) this.#receive(JSON.parse(payload), channel)
    })
    // An app's page comes at once, and keeps back the load event of its window for as long as its server takes.
    const isThere = this.kind === 'window' ? 'Page.loadEventFired' : 'Page.domContentEventFired'
    session.on(isThere, () => this.#hasDocument && this.#onLoaded())
    this.#onAskedToLeave = decideLeaving(session, {
      frameId: targetId,
      isWanted: () => this.#isReloading,
      onReload: () => this.emit('reloadRefused'),
      // The new document comes from this program, which keeps it back until the engine no longer wants it.
      onUnaskedReload: () => this.#engine.holdPages('document', session.send('Page.stopLoading')),
      onClose: () => this.closeForUser(),
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return
      this.#hasDocument = frame.url.startsWith(APP_ORIGIN)
      // The engine has loaded it anew by itself, with the record of an earlier start: the tabs would be gone.
      if (this.#isLoaded) this.#loadAgain()
    })
    // Until the page is there to hear them, the engine takes Escape and F5 for its own.
    session.next('Page.frameStartedNavigating', BEGINNING_LIMIT).catch(() => {
      if (this.#page?.session === session && !this.#hasDocument) this.#loadAgain()
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === targetId && !this.#isLoaded) this.#loadAgain()
    })
    session.on('Inspector.targetCrashed', () => {
      channel.end('the window crashed')
      // The new process gets no letters by itself, though the window has the keyboard still.
      if (this.isFocused) this.once('loaded', () => this.#takeKeyboardAgain())
      // One that crashes as it loads must not keep the computer busy.
      sleep(this.#isLoaded ? 0 : CRASH_PAUSE).then(() => this.#loadAgain())
    })
    session.onEnd(reason => {
      this.#page = undefined
      // A new engine opens the window again: messages wait for it.
      if (reason === ENGINE_ENDED) this.#early ??= []
      else this.#onClosed()
    })
    session.tell('Page.enable')
    session.tell('Runtime.enable')
    session.tell('Runtime.addBinding', { name: BINDING })
    this.#addScripts(session).catch(swallow)
    this.emit('page')
  }

  #loadAgain(): Promise<void> {
    return this.reload().catch(error => console.warn('The window could not be loaded again:', error))
  }

  /** The user can have gone to another window since the crash. */
  async #takeKeyboardAgain(): Promise<void> {
    const isActive = await windowManager.isActive(this).catch(swallow)
    if (isActive !== false) this.session.tell('Page.bringToFront')
  }

  async #addScripts(session: Session): Promise<void> {
    const { firstTitle } = this.#record as Partial<StartRecords['window']>
    const title = firstTitle ? giveTitle(firstTitle) : ''
    const source = `globalThis.${START}=${JSON.stringify(this.#record)};${title}${this.#pageScript}`
    const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', { source })
    this.#recordScript = identifier
  }

  #whenHeard(deliver: Deliver): void {
    if (this.#early) this.#early.push(deliver)
    else deliver(this.#page?.channel)
  }

  #deliverEarly(channel?: Channel): void {
    const early = this.#early
    this.#early = undefined
    for (const deliver of early ?? []) deliver(channel)
  }

  #receive(message: FromPage, channel: Channel): void {
    // The page's first word shows that it can hear.
    this.#deliverEarly(channel)

    switch (message.type) {
      case 'message':
        this.#dispatch(message, channel)
        break
      case 'answer':
        channel.settle(message.call, message.result, message.error)
        break
      case 'focus':
        this.#focus.setInterface(message.hasFocus, message.isInTab)
        break
      case 'place':
        this.#place.take(message)
        break
      case 'theme':
        this.emit('theme', message.isDark)
        break
      case 'control':
        this.emit('control', message.isHeld)
        break
      case 'askedToLeave':
        this.#onAskedToLeave()
        break
      case 'guest':
        this.emit('guest', message.id, message.event)
        break
    }
  }

  async #dispatch({ name, data, call }: Extract<FromPage, { type: 'message' }>, channel: Channel) {
    try {
      const result = await dispatch(this.kind, name, data, this)
      if (call !== undefined) channel.send({ type: 'answer', call, result })
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error)
      if (this.#isClosed) return
      if (call === undefined) console.warn(`"${name}" failed:`, error)
      else channel.send({ type: 'answer', call, error: text })
    }
  }

  #onLoaded(): void {
    this.#isLoaded = true
    this.#isReloading = false
    // Without a gesture in the page Chromium closes it unasked.
    this.session.tell('Runtime.evaluate', { expression: '1', userGesture: true })
    if (this.#waitsForKeyboard) this.#takeKeyboard().catch(swallow)
    this.#waitsForKeyboard = false
    this.emit('loaded')
  }

  /**
   * As long as the new page is busy, its own keys overtake what the program has to say, such as the letters that were
   * typed for it elsewhere.
   */
  async #takeKeyboard(): Promise<void> {
    await this.#whenIdle()
    await this.focus()
  }

  async #whenIdle(): Promise<void> {
    await this.evaluate(
      `new Promise(resolve => requestIdleCallback(() => resolve(), { timeout: ${BUSY_LIMIT} }))`,
    )
  }

  #onClosed(): void {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#focus.end()
    this.#deliverEarly()
    this.emit('closed')
  }
}
