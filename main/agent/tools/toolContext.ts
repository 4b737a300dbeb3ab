import { swallow } from '../../../platform/debug.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'
import { canBeShown, getView } from '../../tabs/viewManager.ts'
import { consoleLogs } from '../consoleLogs.ts'
import type { Actor } from '../sessions.ts'
import { uiRequest } from '../uiRequest.ts'
import { wrapUntrusted } from '../untrusted.ts'
import { PageCall } from './pageCall.ts'
import type { BridgeTool, ToolContext } from './registry.ts'
import { selectedContents, withContents, workingTabId } from './selectedTab.ts'

function pageOfTab(tabId: string): PageView {
  const page = canBeShown(tabId) ? getView(tabId) : undefined
  if (page) return withContents(page)
  throw new Error(
    `Tab ${tabId} has no loaded page (it may be asleep, new, or closed). Use list_tabs, then switch_tab to it first.`,
  )
}

const passwordsIn = (page: PageView) => page.remote.passwords().catch(swallow)

export const toolContext = (actor: Actor, { needsTab }: BridgeTool): ToolContext => ({
  win: actor.window,
  answerBy: actor.answerBy ?? Number.POSITIVE_INFINITY,
  contents: needsTab ? selectedContents(actor) : null,
  tabContents: tabId => (tabId ? pageOfTab(tabId) : selectedContents(actor)),
  selectedTabId: () => workingTabId(actor) ?? null,
  uiRequest: (action, data) => uiRequest(actor.window, action, data),
  wrapUntrusted,
  consoleLogs,
  settle: (page, limit) => PageCall.run(page, call => call.settle(limit)),
  runInPage: (page, code) => PageCall.run(page, call => call.runInPage(code)),
  secretRevealed: async page => (await passwordsIn(page))?.isRevealed ?? false,
  secretFilled: async page => (await passwordsIn(page))?.isFilled ?? false,
})
