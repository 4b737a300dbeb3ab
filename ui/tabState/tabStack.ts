import type { ClosedTabs, SavedTab } from '../../messages/tabState.ts'

/** The tabs closed in a task, oldest first. */
export class TabStack implements ClosedTabs {
  readonly depth = 10
  readonly stack: SavedTab[]
  readonly #isOpen: (tabId: string) => boolean

  constructor(saved?: ClosedTabs, isOpen: (tabId: string) => boolean = () => false) {
    this.stack = saved?.stack ?? []
    this.#isOpen = isOpen
  }

  push(tab: SavedTab): void {
    if (tab.private || tab.url === '') return
    if (this.stack.length >= this.depth) this.stack.shift()
    this.stack.push(tab)
  }

  /**
   * Takes out the tab closed last. One that was closed here and lives on in another task is passed over: two open
   * tabs with one id would share a page.
   */
  pop(): SavedTab | undefined {
    const index = this.stack.findLastIndex(tab => !this.#isOpen(tab.id))
    return index === -1 ? undefined : this.stack.splice(index, 1)[0]
  }

  /** Those that were used since a time, with any address or with one of these. */
  forgetSince(since: number, addresses?: readonly string[]): void {
    const isMeant = ({ url, lastActivity }: SavedTab) =>
      lastActivity >= since && (addresses?.includes(url) ?? true)
    this.stack.splice(0, this.stack.length, ...this.stack.filter(tab => !isMeant(tab)))
  }

  /** A tab is open again. */
  forget(tabId: string): void {
    const index = this.stack.findLastIndex(tab => tab.id === tabId)
    if (index !== -1) this.stack.splice(index, 1)
  }
}
