import { styleOf } from '../../ext/appearance/styles.ts'
import { settings } from './settings.ts'

const setDark = (isDark: boolean) => document.body.classList.toggle('dark-mode', isDark)

/** The page takes the colours that the program has decided on. Of the styles only Neon has some for pages. */
export function followTheme(): void {
  // The engine tells pages the same, and sooner than the settings can.
  setDark(matchMedia('(prefers-color-scheme: dark)').matches)
  settings.listen('darkThemeIsActive', isActive => setDark(isActive === true))
  settings.listen('corvStyle', stored =>
    document.body.classList.toggle('corv-neon', styleOf(stored).id === 'neon'),
  )
}
