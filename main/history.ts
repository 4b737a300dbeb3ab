import { handle } from '../platform/router.ts'
import { showMessageBox } from './dialogs.ts'
import { type Places, startPlaces } from './places/index.ts'
import { userDataPath } from './program.ts'
import { onQuit } from './quit.ts'

/** The visited pages and bookmarks of this profile. */
export let places: Places

export function keepHistory(workerFile: URL): void {
  places = startPlaces(userDataPath, {
    workerFile,
    onDamage: aside =>
      showMessageBox({
        type: 'warning',
        message: 'Your history and bookmarks could not be read',
        detail: `Corvella goes on with empty ones. The damaged file was kept as ${aside}.`,
        buttons: ['OK'],
      }),
    onInUse: () =>
      showMessageBox({
        type: 'warning',
        message: 'Another program uses the history of this profile',
        detail:
          'Pages that you visit now are not remembered. Close the other program and start Corvella again.',
        buttons: ['OK'],
      }),
  })
  handle('placesRequest', places.forward)
  onQuit(places.close)
}
