import type { AgentEngine, AgentTask } from '../../messages/agent.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { neighbours } from '../neighbours.ts'
import { getView } from '../tabs/viewManager.ts'
import { getEngine, privateMode } from './engineChoice.ts'
import { validImages } from './images.ts'
import { beginInTab, type Engine, runAlone } from './sessions.ts'
import { workingTabId } from './tools/selectedTab.ts'

const PRIVATE_MODE =
  'Private mode is on: the agent can only use a local AI. Open Agent settings and pick "Ollama / other AI", or turn Private mode off.'

const withoutClaudeCode: Engine = async ({ emit }) =>
  emit({
    kind: 'error',
    message: 'Claude Code was not found on this computer.',
    fix: 'settings',
    retry: false,
  })

/** The Claude client alone takes 27 MB. */
const engines: Record<AgentEngine, () => Promise<Engine>> = {
  api: async () => (await import('./claude/runAgent.ts')).runAgent,
  other: async () => (await import('./other/runOther.ts')).runOther,
  'claude-code': async () => neighbours.claudeCode?.run ?? withoutClaudeCode,
}

/** The one way into every task. Settles when the run has ended, at once when the window has one already. */
export function startTask(window: NativeWindow, text: string, images: string[] = []): Promise<void> {
  return runAlone(window, async run => {
    // The user may be in another tab before the engine has begun.
    const tabId = workingTabId(run)
    beginInTab(run, tabId !== undefined && getView(tabId)?.isPrivate === true)
    const chosen = getEngine()
    if (privateMode() && chosen !== 'other') {
      run.emit({ kind: 'error', message: PRIVATE_MODE })
      run.emit({ kind: 'need-key' })
      return
    }
    const engine = await engines[chosen]()
    await engine(run, text.toWellFormed(), images)
  })
}

export function runFromPanel(window: NativeWindow, task: AgentTask | undefined): void {
  const text = typeof task?.text === 'string' ? task.text.trim() : ''
  if (text) startTask(window, text, validImages(task?.images))
}
