import { swallow } from '../debug.ts'
import type { LivePage } from './livePage.ts'
import type { PageView } from './pageView.ts'

/** Most pages have it this soon after they can tell that they have none, and the keyboard need not go to and fro. */
const COMES_SOON = 20

/**
 * A server can answer long before its page comes. Until that has an element the engine drops every key for it, or runs a
 * command of its own, and no listener hears of it: the interface has the keyboard meanwhile.
 */
export class FirstElement {
  readonly #page: PageView
  /** There only as long as the document has none. */
  awaited: Promise<void> | undefined
  #end = () => {}

  constructor(page: PageView, { frames }: LivePage) {
    this.#page = page
    frames.on('committed', ({ isMainFrame }) => isMainFrame && this.#end())
  }

  setAwaited(isAwaited: boolean): void {
    this.#end()
    if (!isAwaited) return
    this.awaited = new Promise(resolve => {
      const timer = setTimeout(() => this.leaveKeyboard(), COMES_SOON)
      this.#end = () => {
        clearTimeout(timer)
        this.awaited = undefined
        resolve()
      }
    })
  }

  /** The page has it again with its first element. */
  leaveKeyboard(): void {
    if (this.awaited && this.#page.isFocused()) this.#page.focus().catch(swallow)
  }
}
