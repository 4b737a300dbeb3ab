import type { Collection } from '../messages/sync.ts'
import type { PageView } from '../platform/pages/pageView.ts'
import type { NewWindowRequest, PermissionRequest } from '../platform/pages/questions.ts'
import type { NativeWindow } from '../platform/windows/nativeWindow.ts'
import type { Engine } from './agent/sessions.ts'
import type { ExtensionHost } from './agent/tools/extensionTools.ts'
import type { CorvClaudeCode } from './bridge/corvClaudeCode.ts'
import type { HostZoom } from './sites/hostZoom.ts'

/**
 * What features offer to those that can't import them, as they need each other or start earlier. Each sets its own entry
 * as it starts; everybody else calls it with `?.`.
 */
export interface Neighbours {
  /** Two pages side by side in one window. */
  split: {
    isPairView(window: NativeWindow, view: PageView): boolean
    windowForView(id: string): NativeWindow | undefined
    viewDestroyed(id: string): void
    hide(window: NativeWindow): void
  }
  /** The user's own Claude Code, as an engine of the agent. */
  claudeCode: { isFound(): boolean; run: Engine }
  corvClaudeCode: CorvClaudeCode
  /** The number of the tabs-only DevTools port, once it listens. */
  corvTabsPort: number
  /** Whether a download runs, which would end with the program. */
  isDownloading(): boolean
  extensionHost: ExtensionHost
  corvSiteZoom: Pick<HostZoom, 'remember' | 'follow' | 'forgetAll'>
  /** Sites that are installed as apps. Of pages it knows only those in the apps' windows. */
  corvApps: {
    /** Opens the app that a command line names, if it is installed. */
    openFromArgv(args: readonly string[]): Promise<NativeWindow | undefined>
    windowCount(): number
    /** The window in which the page lives, which then puts the page's questions. */
    windowOf(page: PageView): NativeWindow | undefined
    /** Decides on a window that the page wants to open; false for any other page. */
    openNewWindow(page: PageView, request: NewWindowRequest): boolean
    /** Takes what a tab's page would tell the window that shows it. */
    hearPage(page: PageView, name: string, data: unknown): void
    /** True for an app's page, which is then answered. `isCovered`: the user has allowed it before. */
    askPermission(
      page: PageView,
      request: PermissionRequest,
      answer: (isAllowed: boolean) => void,
      isCovered: boolean,
    ): boolean
  }
  /** Tells sync that something of this kind has changed. */
  corvSyncNotify: (kind: Collection) => void
  extensions: {
    tabCreated(view: PageView, window: NativeWindow): void
    tabSelected(view: PageView, window: NativeWindow): void
    /** The user has left this page's requests to extensions: the browser's own steps pass over it. */
    filtersRequests(page: PageView): boolean
    /** The loaded extension that a page or worker belongs to. */
    ownerOfAddress(url: string): { id: string; name: string; isBackground: boolean } | undefined
    /** Whether a page in an extension's own window would ask before it is left. */
    hasUnsavedWindow(): Promise<boolean>
    /** The user ends its process, which says nothing against loading it again. */
    expectCrash(id: string): void
  }
}

export const neighbours: Partial<Neighbours> = {}
