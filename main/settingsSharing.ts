import { handle } from '../platform/router.ts'
import { followSettings, settings } from './settings.ts'
import { windows } from './windows.ts'

/** Keeps the settings of every window, and of the browser's own pages, the same as the main copy. */
export function shareSettings(): void {
  handle('settingChanged', ({ key, value }, window) => settings.set(key, value, window))
  handle('getSettingsData', () => settings.list)
  handle('setSetting', ({ key, value }, { window }) => settings.set(key, value, window))
  followSettings((change, origin) => {
    for (const window of windows.getAll()) {
      if (window !== origin) window.send('settingChanged', change)
    }
  })
}
