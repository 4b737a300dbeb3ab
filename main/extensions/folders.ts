import { rm } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { fileInside } from '../../platform/files.ts'
import { userDataPath } from '../util/program.ts'
import { renameWhenFree } from '../util/renameWhenFree.ts'
import { saveState, state } from './records.ts'

const TRIES = 5
const PAUSE = 200

/** Where extensions from the Web Store lie, each in a folder named by its id. */
export const storeFolder = (): string => join(userDataPath, 'Extensions')

const isInStoreFolder = (path: string) =>
  fileInside(storeFolder(), relative(storeFolder(), path)) !== undefined

/** Whether the folder is ours to change and delete, and so no place for anybody's own extension. */
export const isManaged = (folder: string): boolean =>
  resolve(folder) === storeFolder() || isInStoreFolder(folder)

export const renameWithRetry = (from: string, to: string): Promise<void> =>
  renameWhenFree(from, to, { attempts: TRIES + 1, pause: PAUSE })

/** Leaves everybody else's folders alone. False when some files are in use: the next start tries again. */
export async function removeFolder(folder: string): Promise<boolean> {
  if (!isInStoreFolder(folder)) return true
  try {
    await rm(folder, { recursive: true, force: true, maxRetries: TRIES, retryDelay: PAUSE })
    return true
  } catch {
    if (!state.pendingDeletes.includes(folder)) state.pendingDeletes.push(folder)
    saveState()
    return false
  }
}

export async function removeLeftovers(): Promise<void> {
  const folders = state.pendingDeletes
  const isInUse = (folder: string) => state.extensions.some(({ path }) => resolve(path) === resolve(folder))
  state.pendingDeletes = []
  await Promise.all(folders.filter(folder => !isInUse(folder)).map(removeFolder))
  saveState()
}
