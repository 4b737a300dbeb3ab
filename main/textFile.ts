import writeFileAtomic from 'write-file-atomic'
import { handle } from '../platform/router.ts'
import { showSaveDialog } from './dialogs.ts'

/** A window hands over a text; where it goes is for the user to say. */
export function saveTextFiles(): void {
  handle('saveTextFile', async ({ name, text }, parent) => {
    const path = await showSaveDialog({ parent, defaultPath: name })
    if (path === undefined) return false
    await writeFileAtomic(path, text)
    return true
  })
}
