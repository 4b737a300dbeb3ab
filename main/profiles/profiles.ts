import { fileURLToPath } from 'node:url'
import { windowName } from '../../ext/profiles/windowName.ts'
import { swallow } from '../../platform/debug.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { neighbours } from '../neighbours.ts'
import { launch } from '../startup/launch.ts'
import { onQuit } from '../startup/quit.ts'
import { isProfileRunning } from '../startup/singleInstance.ts'
import { appName, args, builtFile, corvProfile } from '../util/program.ts'
import { firstWindow } from '../windows/createWindow.ts'
import { addToStartRecord } from '../windows/windowStart.ts'
import { sendToAllWindows, windows } from '../windows/windows.ts'
import { listAvatars } from './avatars.ts'
import { finishDeletions, keepPidFile } from './folders.ts'
import { openRegistry } from './registry.ts'
import { createProfileService, type ProfileService } from './service.ts'

/** What other features know of the profiles; there once this one has started. */
export let corvProfiles: Pick<ProfileService, 'getLook' | 'setLook' | 'listedSince'>

function tellChange(): void {
  sendToAllWindows('profiles:changed')
  neighbours.corvSyncNotify?.('profile')
}

/** Every profile is a process of its own; all that they share is the list in the base folder. */
export function initialize(): void {
  const { base, dir, isGuest, isDefault } = corvProfile
  if (!isGuest && !isDefault) keepPidFile(dir)
  finishDeletions(base).catch(swallow)

  const registry = openRegistry(base, tellChange)
  const service = createProfileService({
    own: corvProfile,
    registry,
    listAvatars: () => listAvatars(fileURLToPath(builtFile('app/ext/corvella/avatars'))),
    launch,
    isRunning: isProfileRunning,
    focusCurrentWindow: () => void windows.getCurrent()?.focus().catch(swallow),
  })
  const signIn = async (parent?: NativeWindow) => (await import('./quillpost.ts')).signIn(service, parent)

  corvProfiles = service
  addToStartRecord(async () => {
    const profile = await service.current()
    return { profile, firstTitle: windowName(appName, profile) }
  })
  handle('profiles:get', service.get)
  handle('profiles:create', service.create)
  handle('profiles:update', service.update)
  handle('profiles:delete', service.remove)
  handle('profiles:open', service.open)
  handle('profiles:openGuest', service.openGuest)
  handle('profiles:signIn', (_, window) => signIn(window))
  handle('profiles:signOut', async () => (await import('./quillpost.ts')).signOut(service))
  registry.watchRegistry()
  onQuit(async () => void (await registry.whenIdle()))

  if (!args.includes('--profile-signin') || isGuest) return
  firstWindow.then(async () => {
    const result = await signIn(windows.getCurrent())
    if (!result.ok) console.warn('profile sign-in failed', result.error)
  })
}
