import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { FrameDocument } from './frames.ts'
import { callWindow } from './guest.ts'
import type { LivePage } from './livePage.ts'

/** For how long a press in the page may be why the focus moves in it. */
const PRESS_ACTS = 100

/** A page that can run no scripts does not tell that it has the keyboard. */
const RETURN_LIMIT = 500
const RETURN_POLL = 5

/**
 * The frame of a page in which the user works. The engine takes a keyboard that comes back from the interface to the top
 * frame, whichever had it before: this hands it on.
 */
export class FrameInUse {
  readonly #live: LivePage
  /** The frame within the page that has the focus, or had it when the keyboard went to the interface. */
  #innerId = ''
  /** Settles when a keyboard that came back to the page is where the user had it there. Absent while it is away. */
  #returned: Promise<void> | undefined
  /** When the top frame last noted which of its frames is in use. */
  #notedAt = Number.NEGATIVE_INFINITY

  constructor(live: LivePage) {
    this.#live = live
  }

  /** Gives its document, once that has the keyboard that the page was just given. */
  async settled(): Promise<FrameDocument | undefined> {
    const deadline = performance.now() + RETURN_LIMIT
    while (!this.#returned && performance.now() < deadline) await sleep(RETURN_POLL)
    await this.#returned
    return this.#document
  }

  /** To be told whenever a frame gets or loses the focus. */
  onFocus(document: FrameDocument, hasFocus: boolean, lastPress: number): void {
    if (hasFocus) {
      const following = this.#follow(document, performance.now() - lastPress < PRESS_ACTS).catch(swallow)
      if (document.isMainFrame) this.#returned = following
      return
    }
    if (document === this.#document) this.#returned = undefined
    // Once after a press of the user: as the keyboard returns, the engine gives a frame the focus for an instant.
    if (document.isMainFrame || lastPress < this.#notedAt) return
    this.#notedAt = performance.now()
    const { frames } = this.#live
    if (frames.main) frames.send(frames.main, { type: 'noteFocus' })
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
    // Meanwhile the page may have chosen a field in a dialog that it has opened, or a frame that asks for a password.
    if (givenBy && !hasMoved && inner) {
      this.#innerId = before
      await frames.ask(inner, { type: 'restoreFocus', isLosing: false })
    }
    // Pages notice nothing of a menu in other browsers.
    if (givenBy === 'menu' && this.#document) await frames.ask(this.#document, { type: 'restoreCaret' })
  }
}
