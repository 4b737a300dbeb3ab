import { l } from '../../localization/index.ts'
import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { onQuit } from '../startup/quit.ts'
import { builtFile, userDataPath } from '../util/program.ts'
import { firstWindow } from '../windows/createWindow.ts'
import { showMessageBox } from '../windows/dialogs.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { type Places, startPlaces } from './index.ts'

/** The visited pages and bookmarks of this profile. */
export let places: Places

/** The service starts before any window does. */
async function warn(message: string, detail: string): Promise<void> {
  await firstWindow
  await showMessageBox({ type: 'warning', message, detail, buttons: ['OK'], isUnexpected: true })
}

export function initialize(): void {
  places = startPlaces(userDataPath, {
    workerFile: builtFile('placesWorker.js'),
    onChange() {
      sendToAllWindows('placesChanged')
      neighbours.corvSyncNotify?.('history')
      neighbours.corvSyncNotify?.('bookmarks')
    },
    onDamage: aside =>
      warn(
        'Your history was damaged',
        `Corvella goes on with the pages and bookmarks that could still be read. The damaged file was kept as ${aside}.`,
      ),
    onInUse: () =>
      warn(
        l('multipleInstancesErrorMessage'),
        'Another program uses the history of this profile. Pages that you visit now are not remembered.',
      ),
  })
  handle('placesRequest', places.forward)
  onQuit(places.close)
}
