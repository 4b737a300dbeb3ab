import { EventEmitter, once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { WindowKind } from '../../messages/define.ts'
import type { ToWindow, WindowQuestions } from '../../messages/index.ts'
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
import type { Session } from '../protocol/session.ts'
import { dispatch } from '../router.ts'
import { withinLimit } from '../timeLimit.ts'
import { Channel } from './channel.ts'
import { undoMaximizing } from './firstPlace.ts'
import { decideLeaving } from './leaving.ts'

export type { Rectangle, WindowState } from '../inWindow/wire.ts'

export interface WindowOptions<Kind extends WindowKind = WindowKind> {
  /**
   * A browser window without it. Another kind loads `<kind>/index.html` in place of the interface, and may send only
   * the messages of its kind.
   */
  kind?: Kind
  bounds: Rectangle
  isMaximized?: boolean
  minimumSize?: Size
  /** It gets the keyboard only when its page has loaded: until then the engine would lose all keys. */
  waitsForKeyboard?: boolean
  /** Asked at every load of the page, so that a page that loads again starts from the present. */
  startRecord(): StartRecords[NoInfer<Kind>] | Promise<StartRecords[NoInfer<Kind>]>
}

export interface WindowEvents {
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
  state: [now: WindowState, before: WindowState]
  resize: []
  closed: []
  theme: [isDark: boolean]
  control: [isHeld: boolean]
  reservedKey: [key: BoundKey]
  /** The user has told the engine to reload, which means the page that they see and not the interface round it. */
  reloadRefused: []
  guest: [id: string, event: GuestEvent]
}

/** The keyboard focus is nobody's for a moment when it goes from the interface to a page of the same window. */
const FOCUS_SETTLES = 40
/** Window managers take their time, and some never change a window's state. */
const STATE_LIMIT = 2000
const SIZE_SETTLES = 500
const PLACE_TRIES = 6
/** A page that does not answer must not keep its window open. */
const CLOSE_LIMIT = 3000
const CRASH_PAUSE = 3000

/**
 * A top-level window with its interface page. The object exists from the moment it is asked for and outlives the
 * engine: messages sent early wait for the page, and a restarted engine shows the window where it was.
 */
export class NativeWindow extends EventEmitter<WindowEvents> {
  readonly id: number
  readonly kind: WindowKind
  /** The engine's own number for the window, once it is open. */
  engineId: number | undefined
  readonly #engine: Engine
  readonly #pageScript: string
  readonly #options: WindowOptions
  readonly #closeListeners = new Set<() => void | Promise<void>>()
  readonly #guestsWithFocus = new Set<unknown>()
  #page: { session: Session; channel: Channel; targetId: string } | undefined
  /** Held while the page can't hear yet. */
  #early: ((channel: Channel) => void)[] | undefined = []
  #record: StartRecords[WindowKind] | undefined
  #recordScript = ''
  #bounds: Rectangle
  #normalBounds: Rectangle
  #contentSize: Size
  #workArea: Rectangle | undefined
  #state: WindowState
  #isLoaded = false
  #isReloading = false
  #isClosing = false
  #isClosed = false
  #waitsForKeyboard: boolean
  #interfaceHasFocus = false
  #isFocused = false
  #focusTimer: NodeJS.Timeout | undefined
  /** Ends the engine's say in the place of a new window. */
  readonly #placed = new AbortController()
  /**
   * For a window that the engine makes maximised: it knows no place to which that could come back. The place is due
   * once the window has been maximised, as it can be a normal one for a moment before.
   */
  #comesBackTo: { place: Rectangle; isDue: boolean } | undefined

  constructor(engine: Engine, pageScript: string, id: number, options: WindowOptions) {
    super()
    this.#engine = engine
    this.#pageScript = pageScript
    this.id = id
    this.kind = options.kind ?? 'window'
    this.#options = options
    this.#bounds = options.bounds
    this.#normalBounds = options.bounds
    this.#contentSize = options.bounds
    this.#waitsForKeyboard = options.waitsForKeyboard ?? false
    this.#state = options.isMaximized ? 'maximized' : 'normal'
  }

  /** The native window's outer place on the screen. */
  get bounds(): Rectangle {
    return this.#bounds
  }

  /** Where it is when it is neither maximised, minimised nor in full screen. */
  get normalBounds(): Rectangle {
    return this.#normalBounds
  }

  get contentSize(): Size {
    return this.#contentSize
  }

  /** The part of the window's display that no panel covers; known once the page runs. */
  get workArea(): Rectangle | undefined {
    return this.#workArea
  }

  get state(): WindowState {
    return this.#state
  }

  /** The interface page, or a tab's page in this window, has the keyboard focus. */
  get isFocused(): boolean {
    return this.#isFocused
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
  send<Name extends keyof ToWindow>(
    name: Name,
    ...[data]: undefined extends ToWindow[Name] ? [data?: ToWindow[Name]] : [data: ToWindow[Name]]
  ): void {
    this.#whenHeard(channel => channel.send({ type: 'notice', name, data }))
  }

  /** Asks the window and waits for its answer, which may be the user's. */
  ask<Name extends keyof WindowQuestions>(
    name: Name,
    data: WindowQuestions[Name]['data'],
  ): Promise<WindowQuestions[Name]['answer']> {
    return new Promise((resolve, reject) => {
      this.#whenHeard(channel => channel.ask(name, data).then(resolve as (value: unknown) => void, reject))
    })
  }

  /** Settles when the page can hear; fails when the window closes before. */
  async whenHeard(): Promise<void> {
    if (!this.#early) return
    await new Promise<void>((resolve, reject) => {
      const onClosed = () => reject(new Error('The window was closed'))
      this.once('closed', onClosed)
      this.#whenHeard(() => {
        this.off('closed', onClosed)
        resolve()
      })
    })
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

  async setState(state: WindowState): Promise<void> {
    this.#placed.abort()
    // From one special state to another a window goes only by way of the normal one, and it has to get there.
    // A maximised one can be minimised as it is, and comes back as it was.
    const isDirect = state === 'minimized' && this.#state === 'maximized'
    if (!isDirect) await this.#leaveStateFor(state)
    if (this.#state !== state) await this.#setBounds({ windowState: state })
  }

  /** Fails when the window manager keeps the window maximised or minimised. */
  async setBounds({ x, y, ...wanted }: Rectangle): Promise<void> {
    const { minimumSize } = this.#options
    const width = Math.max(wanted.width, minimumSize?.width ?? 0)
    const height = Math.max(wanted.height, minimumSize?.height ?? 0)
    const place = { x, y, width, height }
    this.#comesBackTo = undefined
    if (this.#state === 'normal') return this.#place(place)
    await this.setState('normal')
    await this.#placeForGood(place)
  }

  /** Runs a script in the interface page and gives its value. */
  async evaluate(expression: string, limit?: number): Promise<unknown> {
    const { result, exceptionDetails } = await this.session.send(
      'Runtime.evaluate',
      { expression, awaitPromise: true, returnByValue: true, userGesture: true },
      limit,
    )
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  /** Loads the interface anew. Its tab pages end with it. */
  async reload(): Promise<void> {
    const { session } = this.#open
    this.#early ??= []
    this.#isLoaded = false
    this.#record = await this.#options.startRecord()
    this.#isReloading = true
    // For a crashed page the engine does these two, and then reports that they have failed.
    session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier: this.#recordScript })
    this.#addScripts(session).catch(swallow)
    await session.send('Page.reload')
  }

  /** What must happen before the window goes; a listener may take its time, up to a limit. */
  onClose(listener: () => void | Promise<void>): () => void {
    this.#closeListeners.add(listener)
    return () => this.#closeListeners.delete(listener)
  }

  async close(): Promise<void> {
    if (this.#isClosing) return
    this.#isClosing = true
    // Closed right after it was maximised, it is to come back maximised.
    if ((await this.#readBounds().catch(swallow)) === 'maximized') this.#state = 'maximized'
    const listeners = [...this.#closeListeners].map(async listener => listener())
    await withinLimit(Promise.allSettled(listeners), CLOSE_LIMIT)
    if (!this.#page) return this.#onClosed()
    await this.#engine.browser.send('Target.closeTarget', { targetId: this.targetId }).catch(swallow)
  }

  /** A tab's page tells that it got or lost the keyboard: the window has the focus with it. */
  setGuestFocus(guest: unknown, hasFocus: boolean): void {
    if (hasFocus) this.#guestsWithFocus.add(guest)
    else this.#guestsWithFocus.delete(guest)
    this.#updateFocus()
  }

  /** The host calls it when the window is made, and again when the engine was started anew. */
  async open(): Promise<void> {
    this.#early ??= []
    this.#isLoaded = false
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

  async #openPage(): Promise<void> {
    const { browser } = this.#engine
    const { x, y, width, height } = this.#normalBounds
    const hasPlace = this.#state === 'normal' || this.#state === 'minimized'
    this.#comesBackTo = hasPlace ? undefined : { place: this.#normalBounds, isDue: false }
    const { targetId } = await browser.send('Target.createTarget', {
      url: `${APP_ORIGIN}/${this.kind === 'window' ? '' : `${this.kind}/`}index.html`,
      newWindow: true,
      background: this.#waitsForKeyboard,
      ...(hasPlace ? { left: x, top: y, width, height } : { windowState: this.#state }),
    })
    // A browser window may well follow the one before it.
    if (hasPlace && this.kind !== 'window')
      undoMaximizing(browser, targetId, { x, y, width, height }, this.#placed.signal).catch(swallow)
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    this.#adopt(this.#engine.session(sessionId), targetId)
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
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === BINDING) this.#receive(JSON.parse(payload), channel)
    })
    // An app's page comes at once, and keeps back the load event of its window for as long as its server takes.
    const isThere = this.kind === 'window' ? 'Page.loadEventFired' : 'Page.domContentEventFired'
    session.on(isThere, () => this.#onLoaded())
    decideLeaving(session, {
      isWanted: () => this.#isReloading,
      onReload: () => this.emit('reloadRefused'),
      onClose: () => this.close(),
    })
    session.on('Inspector.targetCrashed', () => {
      channel.end('the window crashed')
      // One that crashes as it loads must not keep the computer busy.
      sleep(this.#isLoaded ? 0 : CRASH_PAUSE)
        .then(() => this.reload())
        .catch(error => console.warn('The window could not be loaded again:', error))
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

  async #addScripts(session: Session): Promise<void> {
    const source = `globalThis.${START}=${JSON.stringify(this.#record)};${this.#pageScript}`
    const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', { source })
    this.#recordScript = identifier
  }

  #whenHeard(deliver: (channel: Channel) => void): void {
    if (this.#early) this.#early.push(deliver)
    else if (this.#page) deliver(this.#page.channel)
  }

  #receive(message: FromPage, channel: Channel): void {
    // The page's first word shows that it can hear.
    const early = this.#early
    this.#early = undefined
    for (const deliver of early ?? []) deliver(channel)

    switch (message.type) {
      case 'message':
        this.#dispatch(message, channel)
        break
      case 'answer':
        channel.settle(message.call, message.result, message.error)
        break
      case 'focus':
        this.#interfaceHasFocus = message.hasFocus
        // A tab's first, empty page does not tell that it has the keyboard.
        if (!message.isInTab) this.#updateFocus()
        break
      case 'place':
        this.#onPlace(message)
        break
      case 'theme':
        this.emit('theme', message.isDark)
        break
      case 'control':
        this.emit('control', message.isHeld)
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

  #onPlace({ bounds, state, contentSize, workArea }: Extract<FromPage, { type: 'place' }>): void {
    const before = this.#state
    this.#workArea = workArea
    this.#state = state
    this.#contentSize = contentSize
    // A minimised window has no place of its own.
    if (state !== 'minimized') this.#bounds = bounds
    const comesBackTo = this.#comesBackTo
    if (comesBackTo && state === 'maximized') comesBackTo.isDue = true
    if (comesBackTo?.isDue && state === 'normal') {
      this.#comesBackTo = undefined
      this.#placeForGood(comesBackTo.place, bounds).catch(swallow)
    } else if (!comesBackTo) this.#keepNormalBounds()
    if (state !== before) this.emit('state', state, before)
    this.emit('resize')
    this.#keepMinimumSize()
  }

  #keepMinimumSize(): void {
    const { minimumSize } = this.#options
    if (!minimumSize || this.#state !== 'normal') return
    const width = Math.max(this.#bounds.width, minimumSize.width)
    const height = Math.max(this.#bounds.height, minimumSize.height)
    if (width === this.#bounds.width && height === this.#bounds.height) return
    this.#setBounds({ width, height }).catch(swallow)
  }

  #onLoaded(): void {
    this.#isLoaded = true
    this.#isReloading = false
    // Without a gesture in the page Chromium closes it unasked.
    this.session.tell('Runtime.evaluate', { expression: '1', userGesture: true })
    if (this.#waitsForKeyboard) this.focus().catch(swallow)
    this.#waitsForKeyboard = false
    this.emit('loaded')
  }

  #onClosed(): void {
    if (this.#isClosed) return
    this.#isClosed = true
    clearTimeout(this.#focusTimer)
    this.emit('closed')
  }

  #updateFocus(): void {
    const hasFocus = this.#interfaceHasFocus || this.#guestsWithFocus.size > 0
    clearTimeout(this.#focusTimer)
    if (hasFocus === this.#isFocused) return
    const change = () => {
      this.#isFocused = hasFocus
      this.emit(hasFocus ? 'focus' : 'blur')
    }
    if (hasFocus) change()
    else this.#focusTimer = setTimeout(change, FOCUS_SETTLES)
  }

  #place({ x, y, width, height }: Rectangle): Promise<void> {
    return this.#setBounds({ left: x, top: y, width, height })
  }

  /**
   * The window manager can give a window that was maximised its old size in its own time, also over ours. Where that
   * size is given, any other is the user's own.
   */
  async #placeForGood(wanted: Rectangle, old?: Rectangle): Promise<void> {
    const { width, height } = wanted
    const hasSizeOf = (place: Rectangle) =>
      this.#bounds.width === place.width && this.#bounds.height === place.height
    await this.#place(wanted)
    for (let tries = 0; tries < PLACE_TRIES; tries++) {
      await sleep(SIZE_SETTLES)
      await this.#readBounds()
      // The user may have maximised it again.
      if (hasSizeOf(wanted) || (old && !hasSizeOf(old)) || this.#state !== 'normal') return
      await this.#place(wanted)
    }
    console.warn(`The window manager keeps a window from being ${width} x ${height}`)
  }

  async #leaveStateFor(wanted: WindowState): Promise<void> {
    // Out of its full screen a window first comes back maximised if it was so before.
    for (let steps = 0; steps < 2 && this.#state !== 'normal' && this.#state !== wanted; steps++) {
      const hasChanged = once(this, 'state', { signal: AbortSignal.timeout(STATE_LIMIT) }).catch(swallow)
      await this.#setBounds({ windowState: 'normal' })
      await hasChanged
    }
  }

  /** The page's last word about its place can be on its way still. Gives the state that the engine knows. */
  async #readBounds(): Promise<WindowState | undefined> {
    const { browser } = this.#engine
    const { bounds } = await browser.send(
      'Browser.getWindowForTarget',
      { targetId: this.targetId },
      CLOSE_LIMIT,
    )
    const { left, top, width, height, windowState } = bounds
    if (windowState !== 'normal') return windowState
    this.#state = windowState
    this.#bounds = { x: left ?? 0, y: top ?? 0, width: width ?? 0, height: height ?? 0 }
    this.#keepNormalBounds()
    return windowState
  }

  /** On its way into the maximised state a window is still a normal one, and has that size already. */
  #keepNormalBounds(): void {
    const { width, height } = this.#bounds
    const isFilling = this.#workArea && width >= this.#workArea.width && height >= this.#workArea.height
    if (this.#state === 'normal' && !isFilling) this.#normalBounds = this.#bounds
  }

  async #setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { browser } = this.#engine
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: this.targetId })
    await browser.send('Browser.setWindowBounds', { windowId, bounds })
  }
}
