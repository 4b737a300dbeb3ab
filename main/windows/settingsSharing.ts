import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import { handle } from '../../platform/router.ts'
import { followSettings, onSettingsNotSaved, settings } from '../settings/settings.ts'
import { windows } from './windows.ts'

/** Keeps the settings of every window, and of the browser's own pages, the same as the main copy. */
export function initialize(): void {
  handle('settingChanged', ({ key, value }, window) => settings.set(key, value, window))

  handle('getSettingsData', (_, { page, frameId }) => {
    page.sendToFrame(frameId, 'receiveSettingsData', settings.list)
  })
  handle('setSetting', ({ key, value }, { page, frameId }) => {
    settings.set(key, value)
    page.sendToFrame(frameId, 'settingSaved', key)
  })

  onSettingsNotSaved(() => windows.getCurrent()?.send('settings-not-saved'))

  followSettings((change, origin) => {
    for (const window of windows.getAll()) {
      if (window !== origin) window.send('settingChanged', change)
    }
    for (const page of platform.pages.all()) {
      if (page.url.startsWith('zuli://app/')) page.send('receiveSettingsData', settings.list).catch(swallow)
    }
  })
}
