import { readFile } from 'node:fs/promises'
import writeFileAtomic from 'write-file-atomic'
import { handle } from '../../platform/router.ts'
import { showOpenDialog, showSaveDialog } from './dialogs.ts'

/** Windows read and write texts; which file it is, is for the user to say. */
export function initialize(): void {
  handle('openTextFile', async ({ filters }, parent) => {
    const [path] = await showOpenDialog({ parent, filters })
    if (path === undefined) return undefined
    return readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
      throw new Error(`Could not read that file (${error.code ?? error.message}).`)
    })
  })
  handle('saveTextFile', async ({ name, text }, parent) => {
    const path = await showSaveDialog({ parent, defaultPath: name })
    if (path === undefined) return false
    await writeFileAtomic(path, text)
    return true
  })
}
