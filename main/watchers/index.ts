import { handle } from '../../platform/router.ts'
import { outcomeOf } from '../agent/failures.ts'
import { afterDeletion } from '../skills/activity.ts'
import { corvProfile } from '../util/program.ts'
import { startSchedule } from './schedule.ts'

const list = () => import('./watcherList.ts')
const checks = () => import('./check.ts')
const picker = () => import('./picker.ts')

/** Checks pages in the background, and tells the user when what they wait for has come. */
export function initialize(): void {
  handle('watchers:list', async () => (await list()).listWatchers())
  handle('watchers:save', form =>
    outcomeOf(async () => {
      const id = await (await list()).saveWatcher(form)
      const { checkWatcher } = await checks()
      // The first reading is what later ones are compared with.
      checkWatcher(id, { manual: true })
      return { id }
    }),
  )
  handle('watchers:update', async update => (await list()).updateWatcher(update))
  handle('watchers:delete', async id => (await list()).deleteWatcher(id))
  afterDeletion.push(async skillId => (await list()).forgetSkill(skillId))
  handle('watchers:checkNow', async id => (await checks()).checkWatcher(id, { manual: true }))

  handle('watchers:currentPage', async (_, window) => (await picker()).currentPage(window))
  handle('watchers:pick', async (_, window) => (await picker()).pick(window))
  handle('watchers:picked', async (report, { page }) => (await picker()).takePick(report, page))

  if (corvProfile.isDefault) startSchedule()
}
