import { chmod, copyFile, mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { SetupResult, ToolManagerName, ToolSetup } from '../../../messages/passwords.ts'
import { DROPPED_FILE } from '../../../messages/windows/droppedFile.ts'
import { swallow } from '../../../platform/debug.ts'
import { pathOfDroppedFile } from '../../../platform/services/droppedFile.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { sharedRuns } from '../../util/overlap.ts'
import { ProcessSpawner } from '../../util/processRunner.ts'
import { sendToAllWindows } from '../../windows/windows.ts'
import { loadManager } from '../registry.ts'
import { errorOutputOf, logToolError, NoCredentials } from './tool.ts'

/** Every window shows the set-up, and each of them notices a tool that an installer brings. */
const signIns = sharedRuns<ToolManagerName, SetupResult>()

export async function checkSetup(name: ToolManagerName): Promise<ToolSetup | null> {
  const manager = await loadManager(name)
  if (await manager.checkIfConfigured()) return null
  return { name, mode: manager.setupMode, downloadLink: manager.downloadLink }
}

/** Half a copy must never be taken for the tool. */
async function install(file: string, place: string): Promise<void> {
  const unfinished = `${place}.part`
  await mkdir(dirname(place), { recursive: true })
  try {
    await copyFile(file, unfinished)
    await chmod(unfinished, 0o755)
    await rename(unfinished, place)
  } finally {
    await rm(unfinished, { force: true })
  }
}

/** Only macOS has an installer; the system opens it. */
const launchInstaller = (file: string) => new ProcessSpawner('open', [file]).execute()

export const afterInstall = (name: ToolManagerName, window: NativeWindow): Promise<SetupResult> =>
  signIns(name, async () => {
    const manager = await loadManager(name)
    try {
      if (!(await manager.checkIfConfigured()))
        throw new Error(manager.unsuitable ?? 'The tool cannot be run.')
      await manager.signInAndSave(window)
      sendToAllWindows('passwordSetup:done')
      return { ok: true }
    } catch (error) {
      if (error instanceof NoCredentials) return { ok: false, step: 'cancel', error: '' }
      logToolError(name, error)
      return { ok: false, step: 'signIn', error: errorOutputOf(error) }
    }
  })

export async function installDroppedFile(name: ToolManagerName, window: NativeWindow): Promise<SetupResult> {
  const { setupMode, localPath } = await loadManager(name)
  try {
    const file = await pathOfDroppedFile(window, DROPPED_FILE)
    await (setupMode === 'installer' ? launchInstaller(file) : install(file, localPath))
  } catch (error) {
    return { ok: false, step: 'install', error: errorOutputOf(error) }
  }
  if (setupMode === 'installer') return { ok: true }
  const result = await afterInstall(name, window)
  if (!result.ok) await rm(localPath, { force: true }).catch(swallow)
  return result
}
