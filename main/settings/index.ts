import { platform } from '../../platform/index.ts'
import { followProxySetting } from './proxy.ts'
import { settings } from './settings.ts'
import { followThemeSetting } from './theme.ts'
import { chosenUserAgent, enableGoogleUASwitcher } from './userAgent.ts'

/** Brings the settings to the engine. */
export function initialize(): void {
  followProxySetting(settings, platform.helper)
  followThemeSetting(settings, platform.theme)
  if (!chosenUserAgent(settings)) enableGoogleUASwitcher(platform.requests)
  settings.set('restartNow', false)
}
