import { settings } from './settings/settings.ts'

export let isDarkMode = false

/** The system's thin border round the window takes this colour. */
function colorBorder(): void {
  const frame = getComputedStyle(document.body).getPropertyValue('--corv-frame')
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', frame)
}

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
