import { swallow } from '../../platform/debug.ts'
import { windowManager } from '../../platform/services/windowManager.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { settings } from '../settings/settings.ts'
import { windows } from './windows.ts'

const isOnTop = () => settings.get('windowAlwaysOnTop') === true

/** For a window that has just loaded. */
export function keepOnTop(window: NativeWindow): void {
  if (isOnTop()) windowManager.setAlwaysOnTop(window, true).catch(swallow)
}

/** Lets the open windows follow a change of the setting. */
export function initialize(): void {
  settings.listen('windowAlwaysOnTop', () => {
    for (const window of windows.getAll()) {
      if (window.isLoaded) windowManager.setAlwaysOnTop(window, isOnTop()).catch(swallow)
    }
  })
}
