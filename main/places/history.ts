import { l } from '../../localization/index.ts'
import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { onQuit } from '../startup/quit.ts'
import { builtFile, userDataPath } from '../util/program.ts'
import { warn } from '../windows/dialogs.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { type Places, startPlaces } from './index.ts'

/** The visited pages and bookmarks of this profile. */
export let places: Places

export function initialize(): void {
  places = startPlaces(userDataPath, {
    workerFile: builtFile('placesWorker.js'),
    onChange() {
      sendToAllWindows('placesChanged')
      neighbours.corvSyncNotify?.('history')
      neighbours.corvSyncNotify?.('bookmarks')
    },
    onDamage: aside =>
      warn({
        message: 'Your history was damaged',
        detail: `Corvella goes on with the pages and bookmarks that could still be read. The damaged file was kept as ${aside}.`,
      }),
    onInUse: () =>
      warn({
        message: l('multipleInstancesErrorMessage'),
        detail:
          'Another program uses the history of this profile. Pages that you visit now are not remembered.',
      }),
  })
  handle('placesRequest', places.forward)
  onQuit(places.close)
}
