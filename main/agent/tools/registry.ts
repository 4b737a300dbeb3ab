import type { UiActions } from '../../../messages/agent.ts'
import type { ConsoleLine } from '../../../messages/tabs/pageEvents.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { wrapUntrusted } from '../untrusted.ts'
import { ALL_TOOLS, addToCatalogue, type Tool, type ToolOutput } from './catalogue.ts'

/** What the agent lends a registered tool for one call. */
export interface ToolContext {
  /** The window that the call acts on. */
  win: NativeWindow
  /** In ms since 1970: the caller gives up its request soon after. */
  answerBy: number
  /** The selected tab's page, for a tool that needs a tab. */
  contents: PageView | null
  /** The page of a tab in any window, or without an id of the selected tab. Fails when there is none. */
  tabContents(tabId?: string): PageView
  selectedTabId(): string | null
  uiRequest<Action extends keyof UiActions>(
    action: Action,
    data: UiActions[Action]['data'],
  ): Promise<UiActions[Action]['result'] | null>
  wrapUntrusted: typeof wrapUntrusted
  consoleLogs(page: PageView): ConsoleLine[]
  /** Waits until the page has loaded, for at most `limit` ms. */
  settle(page: PageView, limit?: number): Promise<void>
  /** Runs a script in the agent's world of the page. */
  runInPage(page: PageView, code: string): Promise<unknown>
  /** Whether a password that the browser filled in is shown as plain text. */
  secretRevealed(page: PageView): Promise<boolean>
  /** Whether a password field holds a value. */
  secretFilled(page: PageView): Promise<boolean>
}

/** A tool that a feature offers to Claude Code and connected apps. */
export interface BridgeTool {
  tool: Tool
  /** Without a page in the selected tab, a call fails before it runs. */
  needsTab: boolean
  /** What the agent's panel says meanwhile; else the name. The input need not have been checked. */
  describe?(input: Record<string, unknown>): string
  /** The input fits the schema; ranges and lengths are the tool's own to check. Fails with the sentence for the model. */
  run(input: Record<string, unknown>, context: ToolContext): Promise<ToolOutput>
}

const TOOL_NAME = /^[a-z][a-z0-9_]{1,40}$/

export const PLUGIN_TOOLS = new Map<string, BridgeTool>()

/** A bad definition is a fault of the program, and shows at its start. */
function register(definition: BridgeTool): void {
  const name = definition.tool?.name ?? ''
  if (!TOOL_NAME.test(name) || typeof definition.run !== 'function')
    throw new Error('corvBridgeTools.register: bad tool definition')
  if (ALL_TOOLS.some(each => each.name === name))
    throw new Error(`corvBridgeTools.register: duplicate tool ${name}`)
  PLUGIN_TOOLS.set(name, definition)
  addToCatalogue(definition.tool, definition.describe)
}

export const corvBridgeTools = { register, wrapUntrusted }
