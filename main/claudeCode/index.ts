import { handle } from '../../platform/router.ts'
import { relaunch } from '../startup/quit.ts'
import { answerAll } from '../util/answers.ts'
import { mayRestart } from '../windows/unsavedWork.ts'

const steps = () => import('./setup/steps.ts')

/** The steps in which the user's own Claude Code is set up. */
export function initialize(): void {
  answerAll('claudeCodeSetup', {
    'ccsetup:status': async () => (await steps()).status(),
    'ccsetup:install': async () => (await steps()).install(),
    'ccsetup:signin': async () => (await steps()).signin(),
    'ccsetup:terminal': async () => (await steps()).terminal(),
    'ccsetup:connect': async () => (await steps()).connect(),
    'ccsetup:test': async () => (await steps()).test(),
    'ccsetup:tryIt': async () => (await steps()).tryIt(),
    'ccsetup:playwright': async isOn => (await steps()).playwright(isOn !== false),
  })
  handle('ccsetup:relaunch', async () => {
    const mayRelaunch = await mayRestart()
    if (mayRelaunch) relaunch()
    return mayRelaunch
  })
}
