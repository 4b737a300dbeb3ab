import { randomUUID } from 'node:crypto'
import type { PageView } from '../../platform/pages/pageView.ts'
import { SYSTEM_PROMPT, tabLine } from '../agent/prompt.ts'
import type { Engine, Run } from '../agent/sessions.ts'
import { taskPage } from '../agent/tools/selectedTab.ts'
import { findClaude } from '../claudeCode/program.ts'
import { type ClaudeRunEnd, plainTitle, StartFailure, startClaudeRun } from '../claudeCode/run.ts'
import { inbox } from '../tools/index.ts'
import { makeToken } from '../util/bearer.ts'
import { corvProfile } from '../util/program.ts'
import { bridgeState, bridgeUrl, panelRuns } from './state.ts'

const PROMPT = SYSTEM_PROMPT.replace('using the tools provided', 'using the corvella browser tools')

const NOT_FOUND =
  'Claude Code was not found on this computer. Install it, or switch the engine to an API key.'
const OTHER_PROFILE =
  'Claude Code controls the browser from the Main profile only. Switch to the Main profile to use it.'
const NO_BRIDGE = 'The local browser bridge is not running, so Claude Code cannot control the browser.'
const CONVERSATION_LOST = 'The earlier Claude Code conversation was not found, so a new one was started.'

let lastRun = 0

/** Claude Code's input is text: it fetches pictures from the inbox. Gives the words that tell it so. */
function handOverImages(page: PageView | undefined, images: string[]): string {
  const { url = '', title = '' } = page ?? {}
  const { length } = images.filter(image => {
    try {
      inbox.add({ kind: 'screenshot', url, title, png: image.slice(image.indexOf(',') + 1) })
      return true
    } catch {
      return false
    }
  })
  return length > 0 ? `\n\nThe user attached ${length} screenshot(s): call get_inbox to see them.` : ''
}

/** One start of Claude Code, with a credential that ties its calls to this window. */
async function send(
  { window, session, signal, emit }: Run,
  program: string,
  input: string,
): Promise<ClaudeRunEnd> {
  const isFirst = session.ccSessionId === null
  session.ccSessionId ??= randomUUID()
  const token = makeToken()
  const withdraw = () => panelRuns.delete(token)
  let end = { isLost: false, canResume: !isFirst }
  panelRuns.set(token, window)
  signal.addEventListener('abort', withdraw)
  try {
    end = await startClaudeRun({
      program,
      server: { name: 'corvella', url: bridgeUrl(), token },
      configName: `claudeCodeMcp-${++lastRun}.json`,
      prompt: PROMPT,
      sessionId: session.ccSessionId,
      isFirst,
      input,
      signal,
      emit(event) {
        // Claude Code also tells of calls that the user's rules refuse. The bridge tells of those that it carries out.
        if (event.kind !== 'action') emit(event)
      },
    })
  } catch (error) {
    if (!(error instanceof StartFailure)) throw error
    emit({ kind: 'error', ...error.card(program) })
  } finally {
    withdraw()
    if (!end.canResume) session.ccSessionId = null
  }
  return end
}

/** Runs the panel's task on the user's own Claude Code, whose tool calls come back through the bridge. */
export const runClaudeCode: Engine = async (run, text, images) => {
  const program = findClaude()
  if (!program) return run.emit({ kind: 'error', message: NOT_FOUND, fix: 'claude-setup', retry: false })
  if (!bridgeState.isListening)
    return run.emit({ kind: 'error', message: corvProfile.isDefault ? NO_BRIDGE : OTHER_PROFILE })

  const page = taskPage(run.session)
  const place = tabLine(page && { title: plainTitle(page.title), url: page.url })
  const input = place + text + handOverImages(page, images)
  run.begin()
  if (!(await send(run, program, input)).isLost) return
  run.emit({ kind: 'note', message: CONVERSATION_LOST })
  await send(run, program, input)
}
