import { handle } from '../../platform/router.ts'
import { outcomeOf } from '../agent/failures.ts'
import { corvBridgeTools } from '../agent/tools/registry.ts'
import { afterDeletion, recordings } from './activity.ts'
import { skillTools } from './bridgeTools.ts'

const list = () => import('./skillList.ts')
const recorder = () => import('./recorder.ts')

/** Answers with the sentence that the work fails with. */
const attempt = (work: () => Promise<void>) => outcomeOf(() => work().then(() => ({})))

/** Tasks that the user has done once, recorded to be replayed. It starts after the agent, whose tools it uses. */
export function initialize(): void {
  handle('skills:list', async () => (await list()).listSkills())
  handle('skills:save', form => attempt(async () => (await list()).saveSkill(form)))
  handle('skills:update', async update => (await list()).updateSkill(update))
  handle('skills:delete', async id => {
    await (await list()).deleteSkill(id)
    for (const follow of afterDeletion) await follow(id)
    return true
  })
  handle('skills:run', (request, window) =>
    outcomeOf(async () => ({ finished: await (await import('./replay.ts')).runFromPanel(window, request) })),
  )

  handle('skills:startRecording', (_, window) =>
    attempt(async () => (await recorder()).startRecording(window)),
  )
  handle('skills:step', async (report, { page }) => (await recorder()).takeReport(report, page))
  handle('skills:typedUrl', async (url, window) => (await recorder()).takeAddress(url, window))
  handle('skills:stopRecording', async (_, window) => (await recorder()).stopRecording(window))
  handle('skills:cancelRecording', (_, window) => {
    recordings.get(window)?.end()
    return true as const
  })
  handle('skills:isRecording', (_, window) => {
    const count = recordings.get(window)?.steps.length
    return count === undefined ? { recording: false as const } : { recording: true as const, count }
  })

  for (const tool of skillTools) corvBridgeTools.register(tool)
}
