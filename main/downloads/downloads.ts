import { basename, join } from 'node:path'
import { platform } from '../../platform/index.ts'
import { type Download, watchDownloads } from '../../platform/services/downloads.ts'
import { userDataPath } from '../util/program.ts'
import { showMessageBox, showSaveDialog } from '../windows/dialogs.ts'

let isAsking = false

async function save(download: Download): Promise<void> {
  isAsking = true
  const path = await showSaveDialog({ defaultPath: basename(download.name) })
  isAsking = false
  if (path === undefined) download.cancel()
  else await download.saveTo(path)
}

/** Lets the user choose a place for each file that a page sends. */
export async function initialize(): Promise<void> {
  await watchDownloads(platform.engine, join(userDataPath, 'downloads'), download => {
    save(download).catch(error =>
      showMessageBox({
        type: 'error',
        message: `${download.name} could not be saved.`,
        detail: error.message,
        buttons: ['OK'],
      }),
    )
  })
  // A page that sends one file after the other would bury the window in questions.
  platform.pages.answer('download', () => !isAsking)
}
