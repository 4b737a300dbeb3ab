import { isExtensionAddress } from '../../../ext/addresses.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'
import { waitForPause } from '../../../platform/pages/remote/keyboardLoan.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { neighbours } from '../../neighbours.ts'
import { canBeShown, getView } from '../../tabs/viewManager.ts'
import { windows } from '../../windows/windows.ts'
import { type Actor, type AgentSession, runningSession } from '../sessions.ts'
import type { PageCall } from './pageCall.ts'

export const NO_TAB = 'No open tab to work in. Open a page first.'

const EXTENSION_PAGE =
  'This tab shows a page of an extension, which tools can neither read nor change. Ask the user to do it, or navigate to a web page.'

const TYPING_IS_OVER = 1000
const TYPING_LIMIT = 20_000

const USERS_TAB =
  'The user has selected another tab, and nothing was done there. To go on, ask the user to select your tab again, or select it with list_tabs and switch_tab if you have them. Work in the tab that they are in only if they ask for that.'

const TAB_IS_GONE =
  'Your tab is no longer open in this window, and nothing was done. Tell the user that, and end your turn: after their next message you work in the tab that they have selected then.'

/** A page can open a tab while the task works in it, as many sign-ins do, and leads back when it closes that. */
function isLedByPage({ tabId = '', openerTabId }: AgentSession, selected: string): boolean {
  const page = getView(tabId)
  return page ? getView(selected)?.opener === page : selected === openerTabId
}

/**
 * The tab that tools act on: the selected one. A running task keeps to its pane of a split, since a click of the user
 * into the other pane selects that. In any other tab that the user has gone to meanwhile it would undo their work.
 */
export function workingTabId({ window, session }: Actor): string | undefined {
  const selected = windows.entryOf(window)?.state.selectedTab
  if (!session || !selected || session.tabId === selected) return selected
  const before = session.tabId === undefined ? undefined : getView(session.tabId)
  if (before && neighbours.split?.isPairView(window, before)) return session.tabId
  if (session.tabId !== undefined && !isLedByPage(session, selected))
    throw new Error(before?.isIn(window) ? USERS_TAB : TAB_IS_GONE)
  session.openerTabId = before && session.tabId
  session.tabId = selected
  return selected
}

/** Whoever is typing in the tab in front would go on in the next one. */
export async function beforeSelecting(window: NativeWindow): Promise<void> {
  const signal = runningSession(window)?.abort?.signal
  await waitForPause(window, TYPING_IS_OVER, TYPING_LIMIT)
  signal?.throwIfAborted()
}

/** What the user is typing in the page would go on in the next one, or in the question whether to leave. */
export async function beforeLeaving(call: PageCall): Promise<void> {
  const { window } = call.page
  if (window && call.page.isFocused()) await call.step(() => beforeSelecting(window))
  call.page.remote.expectLeaving()
}

/** A tool has selected another tab on purpose. */
export function moveToTab({ session }: Actor, tabId: string): void {
  if (!session) return
  session.openerTabId = isLedByPage(session, tabId) ? session.tabId : undefined
  session.tabId = tabId
}

/** Nothing for a new, empty tab. */
const pageOf = (id: string | undefined): PageView | undefined =>
  id !== undefined && canBeShown(id) ? getView(id) : undefined

export const selectedPage = (actor: Actor): PageView | undefined => pageOf(workingTabId(actor))

/** The page of the task in progress, also when the user has gone to another tab. */
export const taskPage = ({ tabId }: AgentSession): PageView | undefined => pageOf(tabId)

/** Also one that can only be left. */
export function selectedOrThrow(actor: Actor): PageView {
  const page = selectedPage(actor)
  if (!page) throw new Error(NO_TAB)
  return page
}

export function withContents(page: PageView): PageView {
  if (isExtensionAddress(page.url)) throw new Error(EXTENSION_PAGE)
  return page
}

export const selectedContents = (actor: Actor): PageView => withContents(selectedOrThrow(actor))
