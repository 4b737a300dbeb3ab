import { handle } from '../../platform/router.ts'
import { relaunch } from '../startup/quit.ts'
import { answering } from '../util/answers.ts'

const steps = () => import('./setup/steps.ts')

/** The steps in which the user's own Claude Code is set up. */
export function initialize(): void {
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
