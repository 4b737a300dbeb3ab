import { settings } from './settings.ts'

const setDark = (isDark: boolean) => document.body.classList.toggle('dark-mode', isDark)

/** The page takes the colours that the program has decided on. */
export function followTheme(): void {
  // The engine tells pages the same, and sooner than the settings can.
  setDark(matchMedia('(prefers-color-scheme: dark)').matches)
  settings.listen('darkThemeIsActive', isActive => setDark(isActive === true))
}
