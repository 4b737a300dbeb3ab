import type { CurrentProfile } from '../messages/profiles.ts'
import type { TabPair } from '../messages/splitView.ts'

/** Draws a button for each tab and keeps it up to date. */
interface TabButton {
  create(): HTMLElement
  update(tabId: string, button: HTMLElement): void
}

/**
 * What features offer to those that can't import them, as they need each other. Each sets its own entry as its module
 * loads, so that all are known before the first `initialize`; everybody else calls them with `?.`.
 */
export interface Neighbours {
  taskOverlay: { show(): void; hide(): void; undoDeletion(): boolean }
  permissionRequests: {
    /** The buttons for what the tab's page asks for or was granted. */
    getButtons(tabId: string): HTMLElement[]
    onChange(listener: (tabId: string) => void): void
  }
  bookmarkStar: TabButton & {
    /** Ends once the field for tags is there. */
    press(star: HTMLElement): Promise<void>
  }
  /** Bookmarks as the HTML text that every browser reads and writes. */
  bookmarkConverter: {
    /** Lets the user choose a file and gives its text; nothing after a cancel. */
    openFile(): Promise<string | undefined>
    /** Gives the number of bookmarks, once they are stored. */
    import(html: string): Promise<number>
    exportAll(): Promise<string>
  }
  splitView: {
    pair(): TabPair | null
    /** The page that stays before the user when this one goes. */
    beside(tabId: string): string | undefined
    /** Nothing happens unless both tabs are there. */
    open(a: string, b: string): boolean
  }
  profileMenu: {
    owner(): CurrentProfile
    /** After a change of its `data-sync-alert`. */
    paintButton(): void
  }
  syncPanel: {
    /** Sync's row in the profile card. A choice in it closes the card with `close`. */
    profileMenuRow(close: () => void): HTMLElement
  }
}

export const neighbours: Partial<Neighbours> = {}
