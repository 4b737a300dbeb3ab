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
  taskOverlay: { show(): void; hide(): void }
  readerView: {
    getButton(tabId: string): HTMLElement
    isReader(tabId: string): boolean
    enter(tabId: string, url: string): void
    exit(tabId: string): void
  }
  /** Without it a PDF stays in the engine's own viewer. */
  pdfViewer: { open(tabId: string, url: string): void }
  permissionRequests: {
    /** The buttons for what the tab's page asks for or was granted. */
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
    /** Lets the user choose a file and gives its text; nothing after a cancel. */
    openFile(): Promise<string | undefined>
    /** Gives the number of bookmarks, once they are stored. */
    import(html: string): Promise<number>
    exportAll(): Promise<string>
  }
  agentPanel: {
    /** Opens the panel; a text becomes the agent's task. */
    ask(text: string): void
    /** Puts a PNG data address beside the next message; false when it is refused. */
    attachImage(dataUrl: string, label?: string): Promise<boolean>
  }
  extensionManager: {
    /** With an id, that extension's details are shown. */
    open(focusId?: string): void
    loadUnpacked(): void
  }
  profileMenu: {
    /** The profile's name for the window's title; empty for the main profile. */
    titleSuffix(): string
  }
  syncPanel: {
    /** Sync's row in the profile card. A choice in it closes the card with `close`. */
    profileMenuRow(close: () => void): HTMLElement
  }
  /** The appearance styles. */
  corvTheme: {
    /** The address of the style's own picture for the new tab page. */
    defaultWallpaper(isDark: boolean): string | null
  }
}

export const neighbours: Partial<Neighbours> = {}
