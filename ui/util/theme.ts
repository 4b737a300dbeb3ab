import { colorBorder } from './border.ts'
import { settings } from './settings/settings.ts'

export let isDarkMode = false

/** The window's colours follow the main process's decision; "themechange" tells modules that draw colours. */
export const theme = {
  initialize(): void {
    settings.listen('darkThemeIsActive', isActive => {
      isDarkMode = isActive === true
      document.body.classList.toggle('dark-mode', isDarkMode)
      colorBorder()
      requestAnimationFrame(() => window.dispatchEvent(new CustomEvent('themechange')))
    })
  },
}
