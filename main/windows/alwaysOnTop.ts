import { swallow } from '../../platform/debug.ts'
import { toolsWindows } from '../../platform/pages/devTools.ts'
import { type ManagedWindow, windowManager } from '../../platform/services/windowManager.ts'
import { settings } from '../settings/settings.ts'
import { windows } from './windows.ts'

const openTools = new Set<ManagedWindow>()

const isOnTop = () => settings.get('windowAlwaysOnTop') === true

/** For a window that has just loaded. */
export function keepOnTop(window: ManagedWindow): void {
  if (isOnTop()) windowManager.setAlwaysOnTop(window, true).catch(swallow)
}

/** Lets the open windows follow a change of the setting. The developer tools would lie behind the page that they are for. */
export function initialize(): void {
  toolsWindows.on('opened', window => {
    openTools.add(window)
    keepOnTop(window)
  })
  toolsWindows.on('closed', window => openTools.delete(window))
  settings.listen('windowAlwaysOnTop', () => {
    const loaded = windows.getAll().filter(window => window.isLoaded)
    for (const window of [...loaded, ...openTools])
      windowManager.setAlwaysOnTop(window, isOnTop()).catch(swallow)
  })
}
