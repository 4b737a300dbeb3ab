import type { Json } from '../../messages/define.ts'
import type { NativeTheme } from '../../platform/services/nativeTheme.ts'
import type { settings } from './settings.ts'

const NIGHT_CHECK = 10_000

function isNight(time: Date): boolean {
  const hour = time.getHours()
  return hour > 21 || hour < 6
}

/** Keeps the engine's colours as the setting `darkMode` says, and tells the pages by `darkThemeIsActive`. */
export function followThemeSetting(
  { get, set, listen }: Pick<typeof settings, 'get' | 'set' | 'listen'>,
  nativeTheme: NativeTheme,
): void {
  let nightTimer: NodeJS.Timeout | undefined

  const followNight = () => {
    nativeTheme.source = isNight(new Date()) ? 'dark' : 'light'
  }

  function themeSettingsChanged(darkMode: Json | undefined): void {
    clearInterval(nightTimer)
    switch (darkMode ?? 2) {
      case -1:
        nativeTheme.source = 'light'
        break
      case 0:
        followNight()
        nightTimer = setInterval(followNight, NIGHT_CHECK)
        break
      case 1:
      case true:
        nativeTheme.source = 'dark'
        break
      case 2:
      case false:
        nativeTheme.source = 'system'
        break
    }
  }

  function publish(): void {
    const isDark = nativeTheme.shouldUseDarkColors
    // Until the system's choice is known, the last one is the best guess.
    if (isDark !== undefined && isDark !== get('darkThemeIsActive')) set('darkThemeIsActive', isDark)
  }

  listen('darkMode', themeSettingsChanged)
  publish()
  nativeTheme.onChange(publish)
}
