import type { MenuItem } from './elements/menu.ts'

/** Draws a button for each tab and keeps it up to date. */
interface TabButton {
  create(): HTMLElement
  update(tabId: string, button: HTMLElement): void
}

/**
 * Features that others work with when they are there. Each sets its own entry as its module loads, so that all are
 * known before the first `initialize`; everybody else calls them with `?.`.
 */
export interface Neighbours {
  taskOverlay: { show(): void; hide(): void }
  readerView: { getButton(tabId: string): HTMLElement }
  permissionRequests: {
    /** New buttons for what the tab's page asks for or was granted. */
    getButtons(tabId: string): HTMLElement[]
    onChange(listener: (tabId: string) => void): void
  }
  bookmarkStar: TabButton
  contentBlockingToggle: TabButton & {
    /** Both for the site of the address. */
    enableBlocking(url: string): void
    disableBlocking(url: string): void
  }
  readerDecision: {
    /** 1 for a page that opens in reader view. */
    shouldRedirect(url: string): number
  }
  /** Bookmarks as the HTML text that every browser reads and writes. */
  bookmarkConverter: {
    import(html: string): Promise<void>
    exportAll(): Promise<string>
  }
  agentPanel: {
    /** Opens the panel; a text becomes the agent's task. */
    ask(text: string): void
  }
  /** The appearance styles. */
  corvTheme: {
    /** The address of the style's own picture for the new tab page. */
    defaultWallpaper(isDark: boolean): string | null
  }
  statistics: { registerGetter(name: string, value: () => unknown): void }
  keybindings: { defineShortcut(action: string, run: () => void): void }
  applicationMenu: { getSections(): MenuItem[][] }
}

export const neighbours: Partial<Neighbours> = {}
