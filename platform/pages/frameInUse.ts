import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { FrameDocument } from './frames.ts'
import { callWindow } from './guest.ts'
import type { LivePage } from './livePage.ts'

/** The page can tell of its keyboard before or after the interface has it act there. One without scripts never does. */
const TOLD_BEFORE = 100
const TOLD_AFTER = 500
const POLL = 5

/**
 * The frame of a page in which the user works. The engine takes a keyboard that comes back from the interface to the top
 * frame, whichever had it before: this hands it on.
 */
export class FrameInUse {
  readonly #live: LivePage
  /** The frames that have the focus, by id. */
  readonly #focused: ReadonlySet<string>
  /** The frame within the page that has the focus, or had it when the keyboard went to the interface. */
  #innerId = ''
  /** When the keyboard last came back to the page. */
  #returnedAt = Number.NEGATIVE_INFINITY
  /** Settles when it is where the user had it there. */
  #handedOn: Promise<void> | undefined
  /** When and in which frame the user last pressed a key or a button. */
  pressedAt = Number.NEGATIVE_INFINITY
  pressedIn: FrameDocument | undefined
  /** The inner frame in which the user last pressed, until the top frame has noted which of its frames is in use. */
  #pressedId = ''

  constructor(live: LivePage, focused: ReadonlySet<string>) {
    this.#live = live
    this.#focused = focused
  }

  /** Gives its document, once that has the keyboard that the interface gives back to the page right now. */
  async settled(since = performance.now() - TOLD_BEFORE): Promise<FrameDocument | undefined> {
    const limit = performance.now() + TOLD_AFTER
    while (this.#returnedAt < since && performance.now() < limit) await sleep(POLL)
    await this.#handedOn
    return this.document
  }

  /** To be told where the user presses a key or a button. The focus can come there later. */
  onPress(document: FrameDocument): void {
    const { isMainFrame, frameId } = document
    this.pressedIn = document
    this.#innerId = isMainFrame ? '' : frameId
    this.#pressedId = this.#innerId
    this.pressedAt = performance.now()
  }

  /** To be told whenever a frame has got or lost the focus. */
  onFocus(document: FrameDocument, hasFocus: boolean): void {
    if (hasFocus) {
      const following = this.#follow(document).catch(swallow)
      if (!document.isMainFrame) return
      this.#returnedAt = performance.now()
      this.#handedOn = following
      return
    }
    if (document.isMainFrame) return
    const { frames } = this.#live
    // As the keyboard returns, the engine gives it to the last frame for an instant.
    if (document.frameId === this.#innerId) {
      const isInner = (frameId: string) => frames.byId(frameId)?.isMainFrame === false
      this.#innerId = [...this.#focused].findLast(isInner) ?? this.#innerId
    }
    if (document.frameId !== this.#pressedId) return
    this.#pressedId = ''
    if (frames.main) frames.send(frames.main, { type: 'noteFrameInUse' })
  }

  get document(): FrameDocument | undefined {
    const { frames } = this.#live
    return frames.byId(this.#innerId) ?? frames.main
  }

  async #follow({ frameId, isMainFrame }: FrameDocument): Promise<void> {
    const { frames, guest } = this.#live
    if (!isMainFrame) {
      this.#innerId = frameId
      return
    }
    const before = this.#innerId
    const inner = frames.byId(before)
    const givenBy = await callWindow(guest.window, 'givenBy', guest.id)
    // The engine can give the top frame the focus for an instant as the keyboard leaves the page.
    if (!givenBy || !frames.main) return
    const isInPlace = await frames.ask(frames.main, { type: 'userReturns' })
    if (inner && !(await frames.ask(frames.main, { type: 'hasMovedFocus' }))) {
      this.#innerId = before
      await frames.ask(inner, { type: 'restoreFocus', isLosing: false })
      await frames.ask(inner, { type: 'userReturns' })
    } else {
      if (this.#innerId === before) this.#innerId = ''
      // Meanwhile the page may have chosen another frame, such as one that asks for a password.
      if (!isInPlace) await frames.ask(frames.main, { type: 'takeKeyboard' })
    }
    const document = this.document
    if (givenBy !== 'menu' || !document) return
    // Pages notice nothing of a menu in other browsers.
    await frames.ask(document, { type: 'menuCloses' })
    await frames.ask(document, { type: 'restoreCaret' })
  }
}
