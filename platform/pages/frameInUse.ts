import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { FrameDocument } from './frames.ts'
import { callWindow } from './guest.ts'
import type { LivePage } from './livePage.ts'

/** For how long a press in the page may be why the focus moves in it. */
const PRESS_ACTS = 100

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
  /** The frame within the page that has the focus, or had it when the keyboard went to the interface. */
  #innerId = ''
  /** When the keyboard last came back to the page. */
  #returnedAt = Number.NEGATIVE_INFINITY
  /** Settles when it is where the user had it there. */
  #handedOn: Promise<void> | undefined
  /** When the top frame last noted which of its frames is in use. */
  #notedAt = Number.NEGATIVE_INFINITY

  constructor(live: LivePage) {
    this.#live = live
  }

  /** Gives its document, once that has the keyboard that the interface gives back to the page right now. */
  async settled(): Promise<FrameDocument | undefined> {
    const now = performance.now()
    while (this.#returnedAt < now - TOLD_BEFORE && performance.now() < now + TOLD_AFTER) await sleep(POLL)
    await this.#handedOn
    return this.#document
  }

  /** To be told whenever a frame gets or loses the focus. */
  onFocus(document: FrameDocument, hasFocus: boolean, lastPress: number): void {
    if (hasFocus) {
      const following = this.#follow(document, performance.now() - lastPress < PRESS_ACTS).catch(swallow)
      if (!document.isMainFrame) return
      this.#returnedAt = performance.now()
      this.#handedOn = following
      return
    }
    // Once after a press of the user: as the keyboard returns, the engine gives a frame the focus for an instant.
    if (document.isMainFrame || lastPress < this.#notedAt) return
    this.#notedAt = performance.now()
    const { frames } = this.#live
    if (frames.main) frames.send(frames.main, { type: 'noteFrameInUse' })
  }

  get #document(): FrameDocument | undefined {
    const { frames } = this.#live
    return frames.byId(this.#innerId) ?? frames.main
  }

  async #follow({ frameId, isMainFrame }: FrameDocument, isPressed: boolean): Promise<void> {
    const { frames, guest } = this.#live
    const before = this.#innerId
    const inner = frames.byId(before)
    this.#innerId = isMainFrame ? '' : frameId
    if (!isMainFrame) return
    const [givenBy, hasMoved] = await Promise.all([
      callWindow(guest.window, 'givenBy', guest.id),
      inner && frames.main && frames.ask(frames.main, { type: 'hasMovedFocus' }),
    ])
    // The engine can give the top frame the focus for an instant as the keyboard leaves the page.
    if (!givenBy && !isPressed) {
      this.#innerId ||= before
      return
    }
    if (givenBy && inner && !hasMoved) {
      this.#innerId = before
      await frames.ask(inner, { type: 'restoreFocus', isLosing: false })
    } else if (givenBy && frames.main) {
      // Meanwhile the page may have chosen another frame, such as one that asks for a password.
      await frames.ask(frames.main, { type: 'takeKeyboard' })
    }
    // Pages notice nothing of a menu in other browsers.
    if (givenBy === 'menu' && this.#document) await frames.ask(this.#document, { type: 'restoreCaret' })
  }
}
