import type { PageView } from '../../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { neighbours } from '../../neighbours.ts'
import { canBeShown, getView } from '../../tabs/viewManager.ts'
import { windows } from '../../windows/windows.ts'
import { runningSession } from '../sessions.ts'

export const NO_TAB = 'No open tab to work in. Open a page first.'

/**
 * The tab that tools act on: the selected one. A running task keeps to its pane of a split, since a click of the user
 * into the other pane selects that.
 */
export function workingTabId(window: NativeWindow): string | undefined {
  const session = runningSession(window)
  const before = session?.tabId === undefined ? undefined : getView(session.tabId)
  if (before && neighbours.split?.isPairView(window, before)) return session?.tabId
  const id = windows.entryOf(window)?.state.selectedTab
  if (session) session.tabId = id
  return id
}

/** A tool has selected another tab on purpose. */
export function followSelection(window: NativeWindow): void {
  const session = runningSession(window)
  if (session) session.tabId = undefined
}

/** Nothing for a new, empty tab. */
export function selectedPage(window: NativeWindow): PageView | undefined {
  const id = workingTabId(window)
  return id !== undefined && canBeShown(id) ? getView(id) : undefined
}

export function selectedContents(window: NativeWindow): PageView {
  const page = selectedPage(window)
  if (!page) throw new Error(NO_TAB)
  return page
}
