import type { ConnectionTest } from '../../../messages/claudeCode.ts'
import type { Outcome } from '../../../messages/define.ts'
import type { ProcessResult } from '../../util/processRunner.ts'
import { describeFailure, lastLines } from '../commands.ts'

const MAX_ANSWER = 600
const MAX_ERROR = 300

/** Reads what `claude mcp get corvella` has printed. */
export function readConnectionTest({ failure, out, errOut }: ProcessResult): ConnectionTest {
  const text = `${out}\n${errOut}`
  if (!/corvella/i.test(text) || /not found|no mcp server/i.test(text))
    return { connected: false, detail: 'Claude Code has no "corvella" connection yet.' }
  const status = /Status:[ \t]*(.*)/.exec(text)?.[1] ?? ''
  return {
    connected: /\bconnected/i.test(status) && !/fail|not/i.test(status),
    detail:
      status.replace(/[^ -~✓✔✗✘]/g, '').trim() ||
      (failure ? 'Claude Code could not check the connection.' : ''),
  }
}

/** Signed out, Claude Code says so where its answer would stand: only how it ended tells the two apart. */
export function readLiveTry({ failure, out, errOut }: ProcessResult): Outcome<{ answer: string }> {
  const answer = out.trim()
  if (answer && !failure) return { ok: true, answer: answer.slice(0, MAX_ANSWER) }
  const error =
    answer || lastLines(errOut) || (failure ? describeFailure(failure) : 'No answer from Claude Code.')
  return { ok: false, error: error.slice(0, MAX_ERROR) }
}
