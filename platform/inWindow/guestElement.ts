import { ENGINE_ORIGIN, ENGINE_PDF_VIEWER } from '../shared/origin.ts'
import { type ControlledFrame, GUEST_TAG, type GuestElementEvents } from './controlledFrame.ts'
import { type Cover, coverGuest } from './cover.ts'
import type { CoverPage } from './guestWire.ts'
import { unlockPointer } from './pointerLock.ts'
import { blockScripts } from './scriptBlock.ts'
import type { Rectangle } from './wire.ts'

/** Some of it keeps off what the engine does to the style of a popover. */
const STYLE =
  'position:absolute;border:0;margin:0;padding:0;overflow:visible;pointer-events:auto;visibility:hidden'
/** The engine stops drawing what is wholly transparent; this is less than one step of any colour. */
const UNSEEN = '0.002'
/** What is covered gets one frame a second. */
const ABOVE_ALL = 2 ** 31 - 1
const BENEATH_ALL = 0
/** A server can take its time, while a program goes on in the page before. */
const ANSWER_LIMIT = 1000
const FIRST_PICTURE_LIMIT = 150
/** For the window's next picture, and for a load to begin that may be none, such as one to a place in the same page. */
const NEXT_STEP_LIMIT = 300

/** Settles when the window shows what it has just been told. A minimised one shows nothing. */
const whenShown = () =>
  new Promise<void>(resolve => {
    requestAnimationFrame(() => requestAnimationFrame(() => resolve()))
    setTimeout(resolve, document.hidden ? 0 : NEXT_STEP_LIMIT)
  })

/** The engine rounds. */
const SAME_ZOOM = 0.001

/** The element that holds a tab's page. It is never moved: that would load the page anew. */
export class GuestElement {
  readonly element = document.createElement(GUEST_TAG) as ControlledFrame
  cover: Cover | undefined
  #isShown = false
  #layer: number | undefined
  /** How many want it drawn even while it is hidden. */
  #watchers = 0
  /** Another page takes the place of this one. */
  #changing: ReturnType<typeof setTimeout> | undefined
  #zoom = 1
  #zoomMode: Parameters<ControlledFrame['setZoomMode']>[0] = 'per-origin'
  /** Absent as long as nobody wanted to stop them. */
  #runsScripts: boolean | undefined
  /** Takes each listener off again: the engine holds on to an element for as long as anybody listens to it. */
  readonly #undo: (() => void)[] = []
  /** Stays open until the element goes, as the engine refuses a dialog once its event is collected. */
  lastDialog: Event | undefined

  constructor(partition: string, bounds: Rectangle) {
    this.element.partition = partition
    this.element.style.cssText = STYLE
    this.setBounds(bounds)
    // The page's own frames tell what was clicked; the menu for it is the interface's.
    this.#listen(this.element.contextMenus, 'show', event => event.preventDefault())
    this.on('loadstart', ({ isTopLevel }) => isTopLevel && this.#changeWithin(ANSWER_LIMIT))
    this.on('loadcommit', ({ isTopLevel, url }) => {
      if (isTopLevel) this.#changeWithin(FIRST_PICTURE_LIMIT)
      // They all share a host, and each has a zoom of its own.
      if (isTopLevel) this.#zoomMode = url.startsWith(ENGINE_ORIGIN) ? 'per-view' : 'per-origin'
      // The engine's PDF viewer takes the zoom away when it loads into a frame.
      if (url.startsWith(ENGINE_PDF_VIEWER)) this.setZoom()
    })
  }

  get isShown(): boolean {
    return this.#isShown
  }

  on<Name extends keyof GuestElementEvents>(
    name: Name,
    listener: (event: GuestElementEvents[Name]) => void,
  ): void {
    this.#listen(this.element, name, listener as EventListener)
  }

  #listen(target: EventTarget, name: string, listener: EventListener): void {
    target.addEventListener(name, listener)
    this.#undo.push(() => target.removeEventListener(name, listener))
  }

  #stopListening(): void {
    for (const undo of this.#undo.splice(0)) undo()
  }

  retire(): void {
    this.#stopListening()
    // This page would crash if the element went just as a dialog opens: one that stays open keeps back the next.
    this.on('dialog', event => {
      event.preventDefault()
      this.lastDialog = event
    })
    this.hide()
    this.element.setAudioMuted(true)
  }

  remove(): void {
    this.#stopListening()
    clearTimeout(this.#changing)
    this.element.remove()
    this.cover?.remove()
  }

  /** The one with the highest layer is seen. */
  show(layer: number): void {
    this.#layer = layer
    this.#isShown = true
    this.draw()
  }

  hide(): void {
    this.#isShown = false
    this.draw()
  }

  keepDrawn(isWanted: boolean): void {
    this.#watchers += isWanted ? 1 : -1
    this.draw()
  }

  /**
   * The engine holds up the picture of the whole window until a new page in it has one, and meanwhile gives the mouse
   * to the window in place of the page under it. It does not wait for a page that another covers.
   */
  #changeWithin(limit: number): void {
    clearTimeout(this.#changing)
    this.#changing = setTimeout(() => {
      this.#changing = undefined
      this.draw()
    }, limit)
    this.draw()
  }

  /** Before a program's load: the engine can be quicker with that than the window with a picture of the new order. */
  async expectLoad(): Promise<void> {
    const wasAbove = this.#isAbove
    this.#changeWithin(ANSWER_LIMIT)
    if (wasAbove) await whenShown()
    this.#changeWithin(NEXT_STEP_LIMIT)
  }

  get #isUnseen(): boolean {
    return !this.#isShown && this.#watchers > 0
  }

  get #isAbove(): boolean {
    return this.#isUnseen && !this.#changing
  }

  /** Also to be called when a page has entered or left full screen. */
  draw(): void {
    if (!this.#isShown) unlockPointer(this.element)
    const isUnseen = this.#isUnseen
    const isAbove = this.#isAbove
    Object.assign(this.element.style, {
      visibility: this.#isShown || isUnseen ? '' : 'hidden',
      zIndex: isUnseen ? (isAbove ? ABOVE_ALL : BENEATH_ALL) : (this.#layer ?? ''),
      opacity: isUnseen ? UNSEEN : '',
      pointerEvents: isUnseen ? 'none' : 'auto',
    })
    this.#setAboveFullScreen(isAbove && document.fullscreenElement !== null)
    this.cover?.follow()
  }

  /** There no layer reaches but the engine's own, in which the latest element lies on top. */
  #setAboveFullScreen(isAbove: boolean): void {
    if (isAbove === (this.element.popover !== null)) return
    this.element.popover = isAbove ? 'manual' : null
    if (isAbove) this.element.showPopover()
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    Object.assign(this.element.style, {
      left: `${x}px`,
      top: `${y}px`,
      width: `${width}px`,
      height: `${height}px`,
    })
    this.cover?.follow()
  }

  setCover(page: CoverPage | null | undefined, refuseQuestions: () => Promise<void>): void {
    this.cover?.remove()
    this.cover = page ? coverGuest(this.element, page, refuseQuestions, () => this.#zoom) : undefined
  }

  /** For all pages of the host, as the engine has it: then the next one comes with it, and finds its place again. */
  async setZoom(factor = this.#zoom): Promise<void> {
    this.#zoom = factor
    this.cover?.follow()
    try {
      await this.element.setZoomMode(this.#zoomMode)
      const isNew = Math.abs((await this.element.getZoom()) - this.#zoom) > SAME_ZOOM
      // The engine would lay out all open pages of the host once more.
      if (isNew) await this.element.setZoom(this.#zoom)
    } catch {
      // The page is gone.
    }
  }

  setRunsScripts(runsScripts: boolean): void {
    if (this.#runsScripts === undefined) blockScripts(this.element, () => !this.#runsScripts)
    this.#runsScripts = runsScripts
  }
}
