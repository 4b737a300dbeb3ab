import { readFile } from 'node:fs/promises'
import writeFileAtomic from 'write-file-atomic'
import type { FileFilter } from '../../messages/windows/windows.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { showOpenDialog, showSaveDialog } from './dialogs.ts'

/** Lets the user choose a file and gives its text; nothing after a cancel. */
export async function openTextFile(parent: NativeWindow, filters: FileFilter[]): Promise<string | undefined> {
  const [path] = await showOpenDialog({ parent, filters })
  if (path === undefined) return undefined
  return readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    throw new Error(`Could not read that file (${error.code ?? error.message}).`)
  })
}

/** Windows read and write texts; which file it is, is for the user to say. */
export function initialize(): void {
  handle('openTextFile', ({ filters }, parent) => openTextFile(parent, filters))
  handle('saveTextFile', async ({ name, text }, parent) => {
    const path = await showSaveDialog({ parent, defaultPath: name })
    if (path === undefined) return false
    await writeFileAtomic(path, text)
    return true
  })
}
