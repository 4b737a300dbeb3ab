import { setTimeout as sleep } from 'node:timers/promises'
import type { PasswordState } from '../../../messages/tabs/passwordFields.ts'
import { swallow } from '../../debug.ts'
import type { ToFrame } from '../../inPage/wire.ts'
import { evaluate, evaluateIsolated } from '../../protocol/evaluate.ts'
import { RESERVED_HOST } from '../../shared/origin.ts'
import { withinLimit } from '../../timeLimit.ts'
import { capture } from '../capture.ts'
import type { FrameDocument } from '../frames.ts'
import { fromTop } from '../fromTop.ts'
import type { Guest } from '../guest.ts'
import type { PageInspector } from '../inspector.ts'
import type { RunningPage } from '../runningPage.ts'
import { captureInTiles, type TiledPicture } from '../tiledCapture.ts'
import { keyboardReturned, type LoanOptions, withKeyboard } from './keyboardLoan.ts'
import { keyEvents } from './keyEvents.ts'
import { Turns } from './turns.ts'
import { TWO_FRAMES, WorkPeriod } from './workPeriod.ts'

/** The page's first picture comes late when it was hidden, and a move is answered only with a picture. */
export const MOVE_LIMIT = 1000
/** The user waits for the held keys meanwhile. */
const LOCATE_LIMIT = 1000
const PICTURE_LIMITS = [3000, 5000, 10_000]
const PROBE_LIMIT = 5000
/** A page can ask its server first what to do about a click. */
const ACT_LINGERS = 2000
/** A document's script world follows it within moments. */
const WORLD_DELAY = 200
/** A server can take its time over the download that a program's click has asked for. */
const DRIVEN_FOR = 60_000

interface Point {
  x: number
  y: number
}

/** Whether a page with unsaved work may be left. */
export interface LeaveQuestion {
  answer(mayLeave: boolean): void
  /** Settles with the answer, whoever has given it. */
  answered: Promise<boolean>
}

/**
 * Works a page in the user's place, whether it is shown or not. The page can't tell the input from the user's, and the
 * user can go on typing elsewhere.
 */
export class PageRemote {
  readonly turns = new Turns()
  readonly #running: () => Promise<RunningPage>
  readonly #runningNow: () => RunningPage | undefined
  readonly #inspector: PageInspector
  readonly #zoom: () => number
  readonly #periods = new WeakMap<RunningPage, WorkPeriod>()
  /** Programs that answer in the user's place when they leave the page. Each says whether it has taken up the question. */
  readonly #leaveListeners = new Set<(question: LeaveQuestion) => boolean>()
  #lastWork = Number.NEGATIVE_INFINITY
  #lastInput: Promise<unknown> = Promise.resolve()
  #actedAt = Number.NEGATIVE_INFINITY

  constructor(
    running: () => Promise<RunningPage>,
    runningNow: () => RunningPage | undefined,
    inspector: PageInspector,
    zoom: () => number,
  ) {
    this.#inspector = inspector
    this.#zoom = zoom
    this.#running = running
    this.#runningNow = runningNow
  }

  /** Whether what happens in the page now is the doing of a program that drives it, not the user's. */
  get isDriven(): boolean {
    const { lastPress = Number.POSITIVE_INFINITY } = this.#runningNow()?.messages ?? {}
    return this.#lastWork > lastPress && performance.now() - this.#lastWork < DRIVEN_FOR
  }

  /**
   * Whether it is such a program that sends the page elsewhere now. Where the user has just clicked, a script that only
   * looks at the page says nothing.
   */
  get isLeaving(): boolean {
    const { lastPress = Number.POSITIVE_INFINITY } = this.#runningNow()?.messages ?? {}
    const isAfterClick = performance.now() - lastPress < ACT_LINGERS
    return this.isDriven && (!isAfterClick || this.#actedAt > lastPress)
  }

  /** What the page does now may come of a program's click or key. */
  get hasJustActed(): boolean {
    return performance.now() - this.#actedAt < ACT_LINGERS
  }

  /** Makes one of the many small calls of a program that drives the page. It is made at once, to keep their order. */
  work<Value>(call: (period?: WorkPeriod) => Promise<Value>): Promise<Value> {
    const page = this.#runningNow()
    if (!page) return call()
    this.#lastWork = performance.now()
    const period = this.#periods.get(page) ?? new WorkPeriod(page, () => this.#periods.delete(page))
    this.#periods.set(page, period)
    return period.include(() => call(period))
  }

  /** During such work: settles when the page takes input and gives pictures. */
  async whenDrawn(): Promise<void> {
    await this.work(async period => period?.isDrawn)
  }

  /**
   * Relays a script of such a program to the process of this frame. The focus that it moves there may be the user's:
   * `relay` is told whether they have been in the page.
   */
  async relayScript<Value>(
    frameId: string,
    relay: (isBesideUser: boolean) => Promise<Value>,
  ): Promise<Value> {
    const { frames, guest, messages } = this.#runningNow() ?? {}
    if (guest && messages?.lastPressedIn) await keyboardReturned(guest.window)
    const session = frames?.byId(frameId)?.session
    const usersFrame = messages?.lastPressedIn
    const isTold = (document: FrameDocument) => document.session === session || document === usersFrame
    const documents = usersFrame ? frames!.all().filter(isTold) : []
    // Calls are carried out in the order in which they are sent.
    const tell = (isOver: boolean) => {
      for (const document of documents) frames!.send(document, { type: 'scriptRuns', isOver })
    }
    tell(false)
    const answer = relay(usersFrame !== undefined)
    tell(true)
    return answer
  }

  /** Sends such a program's input in its order; `prepare` gives what sends it. With `loan` the page borrows the keyboard for it. */
  async sendInput<Value>(
    prepare: () => Promise<() => Promise<Value>>,
    loan: LoanOptions | undefined,
  ): Promise<Value | undefined> {
    let answer: Promise<Value> | undefined
    const isSent = this.#lastInput.then(async () => {
      await this.whenDrawn()
      const send = await prepare()
      const sendNow = () => (answer = send())
      if (loan) await this.#act(await this.#running(), sendNow, loan)
      else sendNow()
    })
    this.#lastInput = isSent.catch(swallow)
    await isSent
    return answer
  }

  /**
   * Should the program's next step leave the page, the user is asked first if they have written there since `since`, in
   * ms since 1970.
   */
  keepUsersText(since: number): void {
    this.#runningNow()?.departure.programActs(since)
  }

  /** Its step has the browser load another page. */
  expectLeaving(): void {
    this.#runningNow()?.departure.programLeaves()
  }

  /** The next load is such a program's. Should it fail, the tab keeps the engine's error page and stays on the web. */
  async expectLoad(): Promise<void> {
    const page = this.#runningNow()
    page?.navigation.expectOutsideLoad()
    await Promise.all([page?.departure.noteWhoLeaves(), page?.guest.command('expectLoad')])
  }

  /** Before such a program ends the page, or loads `url` there. False when the page is kept. */
  async mayLeave(url?: string): Promise<boolean> {
    return this.#runningNow()?.departure.isAllowedToClient(url) ?? true
  }

  onLeaving(listener: (question: LeaveQuestion) => boolean): () => void {
    this.#leaveListeners.add(listener)
    return () => this.#leaveListeners.delete(listener)
  }

  /** Whether anybody may answer it. */
  tellLeaving(question: LeaveQuestion): boolean {
    return [...this.#leaveListeners].map(listener => listener(question)).includes(true)
  }

  /** Draws the page, unseen if it is hidden, until the result is called. Only a drawn page takes input or gives pictures. */
  async keepDrawn(): Promise<() => void> {
    const { guest } = await this.#running()
    await guest.command('keepDrawn', true)
    let isKept = true
    return () => {
      if (isKept) guest.command('keepDrawn', false)
      isKept = false
    }
  }

  /** A point of the page as the engine's mouse takes it, which differs while the page is shown as a smaller device. */
  mousePoint({ x, y }: Point): Point {
    const { device } = this.#inspector
    // The device's page isn't zoomed, but the mouse still is.
    const scale = device ? device.scale / this.#zoom() : 1
    return { x: x * scale, y: y * scale }
  }

  /** Like `mousePoint`, for a press that comes next: the page then knows it from one of the user's. */
  async aim({ x, y }: Point): Promise<Point> {
    const { frames } = await this.#running()
    if (frames.main)
      await frames.ask(frames.main, { type: 'programPresses', x, y }, LOCATE_LIMIT).catch(swallow)
    return this.mousePoint({ x, y })
  }

  /**
   * A left click at the place that `locate` gives, in CSS pixels of the page's viewport at any zoom. That is asked only
   * once the user's keys are held, as what they type scrolls the page.
   */
  click(locate: () => Promise<Point>, signal?: AbortSignal): Promise<void> {
    return this.#withMouse(locate, signal, async ({ session }, look) => {
      // The user may be scrolling by the wheel.
      const point = await look()
      const button = (type: 'mousePressed' | 'mouseReleased') =>
        session.send('Input.dispatchMouseEvent', { type, ...point, button: 'left', clickCount: 1 })
      await Promise.all([button('mousePressed'), button('mouseReleased')])
    })
  }

  /** As `click`, but the mouse only stands there: some menus, and the buttons of some rows, open under it. */
  pointAt(locate: () => Promise<Point>, signal?: AbortSignal): Promise<void> {
    return this.#withMouse(locate, signal, async () => {})
  }

  #withMouse(
    locate: () => Promise<Point>,
    signal: AbortSignal | undefined,
    act: (guest: Guest, look: () => Promise<Point>) => Promise<void>,
  ): Promise<void> {
    return this.#whileDrawn(async page => {
      const { guest } = page
      const look = async () => {
        const place = await withinLimit(locate(), LOCATE_LIMIT)
        if (!place) throw new Error('The page did not answer in time, and nothing was clicked.')
        return this.aim(place)
      }
      const moveAndAct = async () => {
        // Menus focus what the mouse is over.
        const move = { type: 'mouseMoved', ...(await look()) } as const
        const moved = guest.session.send('Input.dispatchMouseEvent', move, MOVE_LIMIT).catch(swallow)
        if (guest.window.state !== 'minimized') await moved
        await act(guest, look)
      }
      await this.#act(page, moveAndAct, { usesMouse: true, signal })
    })
  }

  /** One character, or a key such as "Enter" or "ArrowDown". It runs none of the browser's shortcuts. */
  async pressKey(name: string, signal?: AbortSignal): Promise<void> {
    const events = keyEvents(name)
    await this.#whileDrawn(page => {
      const press = () =>
        Promise.all(events.map(event => page.guest.session.send('Input.dispatchKeyEvent', event)))
      return this.#act(page, press, { key: events[0].key, signal })
    })
  }

  /** The visible part as a PNG. Nothing while the window is minimised. */
  async picture(): Promise<Buffer | undefined> {
    // A request that meets a hidden page on its way to being drawn is sometimes never answered.
    for (const limit of PICTURE_LIMITS) {
      const png = await this.#whileDrawn(async page => {
        const { guest, frames } = page
        if (guest.window.state === 'minimized' || !frames.main) return undefined
        await frames.evaluate(frames.main, TWO_FRAMES, MOVE_LIMIT).catch(swallow)
        const { device } = this.#inspector
        if (device) return (await captureInTiles(page, device).catch(swallow))?.png
        const address = await capture(guest, { limit })
        return address ? Buffer.from(address.slice(address.indexOf(',') + 1), 'base64') : undefined
      })
      if (png) return png
    }
    return undefined
  }

  /** All of the page, down to `maxHeight` CSS pixels. */
  wholePicture(maxHeight: number): Promise<TiledPicture> {
    return this.#whileDrawn(page =>
      fromTop(page, maxHeight, () => captureInTiles(page, this.#inspector.device, maxHeight)),
    )
  }

  /**
   * Runs a script as if after a click, in a world that the page's own scripts can't see. This is also the way to put
   * text into a field: `execCommand('insertText')` is trusted there, and needs no keyboard.
   */
  async runIsolated(world: number, code: string, limit: number): Promise<unknown> {
    const { session, targetId: frameId } = (await this.#running()).guest
    const request = { expression: code, userGesture: true }
    return evaluateIsolated(session, { frameId, worldName: `corvella-${world}` }, request, limit)
  }

  /** For a script that focuses an element of the page, as a click would. */
  async lendFocus<Value>(run: () => Promise<Value>, signal?: AbortSignal): Promise<Value> {
    let answer: Promise<Value> | undefined
    await this.#act(await this.#running(), () => (answer = run()), { signal })
    return answer!
  }

  /** Runs somebody else's script in the page's own world. Never in a page of the browser or a local file. */
  async runInWebPage(code: string, limit: number): Promise<unknown> {
    // In the script itself, as the tab may be on its way there.
    const expression = `if (${RESERVED_HOST}.test(location.hostname)) throw 'Not a web page';\n${code}`
    return evaluate((await this.#running()).guest.session, { expression, userGesture: true }, limit)
  }

  /**
   * Looks for passwords in the fields of all frames and open shadow trees, out of the page's reach. Fails when a frame
   * does not answer. A marked field counts as a password's from then on, whatever the page makes of it.
   */
  async passwords({ marksThem = false } = {}): Promise<PasswordState> {
    const { frames } = await this.#running()
    const ask = async (document: FrameDocument): Promise<PasswordState | undefined> => {
      if (document.contextId === undefined) await sleep(WORLD_DELAY)
      try {
        const state = await frames.ask(document, { type: 'passwords', marksThem }, PROBE_LIMIT)
        if (!state) throw new Error('A frame of the page gave no answer')
        return state as PasswordState
      } catch (error) {
        // A frame that is gone has taken its fields with it.
        if (document.isMainFrame || frames.byNumber(document.number)) throw error
        return undefined
      }
    }
    const states = await Promise.all(frames.all().map(ask))
    return {
      isFilled: states.some(state => state?.isFilled),
      isRevealed: states.some(state => state?.isRevealed),
    }
  }

  /**
   * Gives what `read` makes of the top document, without the passwords that were entered there: fields that hold one
   * are marked beforehand, and it is struck from the text. The passwords themselves stay in the page's process.
   */
  async withoutPasswords(read: () => Promise<string>): Promise<string> {
    const { frames } = await this.#running()
    // A document without the layer's script has had no password filled in.
    const ask = (message: ToFrame) =>
      frames.main && frames.ask(frames.main, message, PROBE_LIMIT).catch(swallow)
    await ask({ type: 'markPasswords' })
    const text = await read()
    return String((await ask({ type: 'hidePasswords', text })) ?? text)
  }

  #act(page: RunningPage, input: () => Promise<unknown>, options: LoanOptions): Promise<void> {
    const act = () => {
      this.#actedAt = performance.now()
      return input()
    }
    return withKeyboard(page, act, options)
  }

  async #whileDrawn<Value>(work: (page: RunningPage) => Promise<Value>): Promise<Value> {
    const release = await this.keepDrawn()
    return this.#running().then(work).finally(release)
  }
}
