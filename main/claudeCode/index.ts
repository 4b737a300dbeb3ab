import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { relaunch } from '../startup/quit.ts'
import { answering } from '../util/answers.ts'
import { findClaude } from './program.ts'

const steps = () => import('./setup/steps.ts')

/** The user's own Claude Code: as an engine of the agent, and the steps of its set-up. */
export function initialize(): void {
  neighbours.claudeCode = {
    isFound: () => findClaude() !== null,
    run: async (...task) => (await import('./engine.ts')).runClaudeCode(...task),
  }

  const answer = answering('claudeCodeSetup')
  for (const step of ['status', 'install', 'signin', 'terminal', 'connect', 'test', 'tryIt'] as const) {
    handle(
      `ccsetup:${step}`,
      answer(async () => (await steps())[step]()),
    )
  }
  handle(
    'ccsetup:playwright',
    answer(async isOn => (await steps()).playwright(isOn !== false)),
  )
  handle('ccsetup:relaunch', () => {
    relaunch()
    return true
  })
}
