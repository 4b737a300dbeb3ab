import { settings } from '../settings.ts'
import { chooseTheme, isNight, isTheme, THEME_COLORS, type Theme } from './chooseTheme.ts'

export const byId = <Kind extends HTMLElement>(id: string): Kind => document.getElementById(id) as Kind

/** Lets the settings button open its menu, which a click elsewhere, Escape or the loss of the keyboard closes. */
export function startSettingsMenu(): void {
  const button = byId('settings-button')
  const menu = byId('settings-dropdown')

  function show(isShown: boolean): void {
    menu.hidden = !isShown
    button.ariaExpanded = String(isShown)
    button.classList.toggle('force-visible', isShown)
  }

  button.addEventListener('click', () => show(menu.hidden === true))
  addEventListener('click', event => {
    if (!event.composedPath().some(target => target === menu || target === button)) show(false)
  })
  addEventListener('keydown', ({ key }) => {
    if (key !== 'Escape' || menu.hidden) return
    show(false)
    button.focus()
  })
  addEventListener('blur', () => {
    if (document.activeElement instanceof HTMLIFrameElement) show(false)
  })
}

/**
 * Gives the page the theme for this time of the day, and keeps the user's choice for it. Night that falls while
 * somebody reads changes nothing.
 */
export function startThemes(keys: { day: string; night: string }, onTheme: (theme: Theme) => void): void {
  const circles = document.querySelectorAll<HTMLElement>('.theme-circle')
  const keyNow = () => (isNight() ? keys.night : keys.day)

  function setTheme(theme: Theme): void {
    document.body.setAttribute('theme', theme)
    byId<HTMLMetaElement>('meta-theme').content = THEME_COLORS[theme]
    for (const circle of circles) {
      circle.ariaPressed = String(circle.classList.toggle('selected', circle.dataset.theme === theme))
    }
    onTheme(theme)
    // The first theme must not fade in.
    setTimeout(() => document.body.classList.add('theme-loaded'), 16)
  }

  for (const circle of circles) {
    const { theme } = circle.dataset
    if (!isTheme(theme)) continue
    circle.addEventListener('click', () => {
      settings.set(keyNow(), theme)
      setTheme(theme)
    })
  }
  settings.get('darkMode', darkMode =>
    settings.get(keyNow(), chosen => setTheme(chooseTheme(chosen, darkMode))),
  )
}
