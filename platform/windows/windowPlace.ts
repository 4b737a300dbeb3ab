import { EventEmitter, once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { FromPage, Rectangle, Size, WindowState } from '../inWindow/wire.ts'
import { undoMaximizing } from './firstPlace.ts'

export interface PlaceOptions {
  bounds: Rectangle
  isMaximized?: boolean
  minimumSize?: Size
}

export interface PlaceEvents {
  state: [now: WindowState, before: WindowState]
  resize: []
}

export type FirstPlace = Pick<
  Protocol.Target.CreateTargetRequest,
  'left' | 'top' | 'width' | 'height' | 'windowState'
>

type PlaceMessage = Extract<FromPage, { type: 'place' }>

/** Window managers take their time, and some never change a window's state. */
const STATE_LIMIT = 2000
const SIZE_SETTLES = 500
const PLACE_TRIES = 6
const READ_LIMIT = 3000

/** Where a window is on the screen, in which state, and how it gets elsewhere. */
export class WindowPlace extends EventEmitter<PlaceEvents> {
  readonly #engine: Engine
  readonly #targetId: () => string
  readonly #minimumSize: Size
  #bounds: Rectangle
  #normalBounds: Rectangle
  #contentSize: Size
  #workArea: Rectangle | undefined
  #state: WindowState
  /** Ends the engine's say in the place of a new window. */
  readonly #placed = new AbortController()
  /**
   * For a window that the engine makes maximised: it knows no place to which that could come back. The place is due
   * once the window has been maximised, as it can be a normal one for a moment before.
   */
  #comesBackTo: { place: Rectangle; isDue: boolean } | undefined

  /** `targetId` names the window's page, and throws while there is none. */
  constructor(
    engine: Engine,
    targetId: () => string,
    { bounds, isMaximized = false, minimumSize = { width: 0, height: 0 } }: PlaceOptions,
  ) {
    super()
    this.#engine = engine
    this.#targetId = targetId
    this.#minimumSize = minimumSize
    // A stored place can be damaged, and a window without a size is never seen again.
    const place = { ...bounds, ...this.#atLeastMinimum(bounds) }
    this.#bounds = place
    this.#normalBounds = place
    this.#contentSize = place
    this.#state = isMaximized ? 'maximized' : 'normal'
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

  get #isItsOwn(): boolean {
    return this.#state === 'normal' || this.#state === 'minimized'
  }

  /** What the engine is to be told as it makes the native window, also after it was started anew. */
  openAgain(): FirstPlace {
    const { x: left, y: top, width, height } = this.#normalBounds
    this.#comesBackTo = this.#isItsOwn ? undefined : { place: this.#normalBounds, isDue: false }
    return this.#isItsOwn ? { left, top, width, height } : { windowState: this.#state }
  }

  /** The native window is there, and the engine may maximise it like the one before it. */
  async keepFirst(targetId: string): Promise<void> {
    if (!this.#isItsOwn) return
    await undoMaximizing(this.#engine.browser, targetId, this.#normalBounds, this.#placed.signal)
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
    const place = { x, y, ...this.#atLeastMinimum(wanted) }
    this.#comesBackTo = undefined
    if (this.#state === 'normal') return this.#place(place)
    await this.setState('normal')
    await this.#placeForGood(place)
  }

  /** The page tells where its window is. */
  take({ bounds, state, contentSize, workArea }: PlaceMessage): void {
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
    if (this.#state !== 'normal') return
    const { width, height } = this.#atLeastMinimum(this.#bounds)
    if (width === this.#bounds.width && height === this.#bounds.height) return
    this.#setBounds({ width, height }).catch(swallow)
  }

  #atLeastMinimum({ width, height }: Size): Size {
    const { width: minimumWidth, height: minimumHeight } = this.#minimumSize
    return { width: Math.max(width, minimumWidth), height: Math.max(height, minimumHeight) }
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

  /** Closed right after it was maximised, a window is to come back maximised. */
  async readLast(): Promise<void> {
    if ((await this.#readBounds().catch(swallow)) === 'maximized') this.#state = 'maximized'
  }

  /** The page's last word about its place can be on its way still. Gives the state that the engine knows. */
  async #readBounds(): Promise<WindowState | undefined> {
    const { browser } = this.#engine
    const { bounds } = await browser.send(
      'Browser.getWindowForTarget',
      { targetId: this.#targetId() },
      READ_LIMIT,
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
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: this.#targetId() })
    await browser.send('Browser.setWindowBounds', { windowId, bounds })
  }
}
