import { platform } from '../../platform/index.ts'
import { handle } from '../../platform/router.ts'
import { captureConsole } from './consoleLogs.ts'
import { privateMode, setEngine, setPrivateMode } from './engineChoice.ts'
import { resetConversation, stopTask } from './sessions.ts'

let tasks: typeof import('./tasks.ts') | undefined
const config = () => import('./config.ts')
const otherSettings = () => import('./other/settingsForm.ts')

/** Every window has an agent that works in its tabs. Engines, tools and keys load with their first use. */
export function initialize(): void {
  platform.pages.onCreate(captureConsole)

  handle('agent:run', async (task, window) => {
    // Without a wait where it can be: the user may be in another tab the next moment.
    tasks ??= await import('./tasks.ts')
    tasks.runFromPanel(window, task)
  })
  handle('agent:stop', (_, window) => stopTask(window))
  handle('agent:reset', (_, window) => resetConversation(window))
  handle('agent:setEngine', setEngine)
  handle('agent:setPrivate', isOn => {
    setPrivateMode(isOn === true)
    return privateMode()
  })
  handle('agent:setClaudeModel', async id => (await config()).setClaudeModel(id))
  handle('agent:setKey', async key => (await config()).setKey(key))
  handle('agent:setOther', async form => (await otherSettings()).saveOther(form))
  handle('agent:listModels', async form => (await otherSettings()).listModels(form))
  handle('agent:testOther', async form => (await otherSettings()).testOther(form))
}
