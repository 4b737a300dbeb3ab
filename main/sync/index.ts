import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { syncMessages } from '../../messages/sync.ts'
import { swallow } from '../../platform/debug.ts'
import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { onQuit } from '../startup/quit.ts'
import { userDataPath } from '../util/program.ts'
import { firstWindow } from '../windows/createWindow.ts'
import { addToStartRecord } from '../windows/windowStart.ts'
import type { SyncEngine } from './engine.ts'
import type { SyncRequest } from './requests.ts'

let starting: Promise<SyncEngine> | undefined

/** Nothing of sync is loaded until the profile is signed in, or somebody opens the panel. */
function engine(): Promise<SyncEngine> {
  starting ??= import('./thisProfile.ts').then(({ startEngine }) => startEngine())
  return starting
}

const isRequest = (name: keyof typeof syncMessages): name is SyncRequest =>
  !['sync:getStatus', 'sync:localChanged', 'sync:windowFocus'].includes(name)

/** Keeps the user's data the same on all their computers, by a server that can't read it. */
export function initialize(): void {
  handle('sync:getStatus', async () => (await engine()).status())
  handle('sync:localChanged', async () => (await starting)?.notify('tabs'))
  handle('sync:windowFocus', async () => (await starting)?.focused())
  for (const name of (Object.keys(syncMessages) as (keyof typeof syncMessages)[]).filter(isRequest)) {
    handle(name, async data => (await engine()).request(name, data as never))
  }
  neighbours.corvSyncNotify = kind => void starting?.then(({ notify }) => notify(kind)).catch(swallow)
  onQuit(async () => (await starting)?.stop())
  // A window that opens later must not wait for the next change.
  addToStartRecord(async () => ({ sync: (await starting)?.lastStatus }))

  if (!existsSync(join(userDataPath, 'sync', 'secret.bin'))) return
  firstWindow.then(engine).catch(error => console.warn('sync: could not start', error))
}
