export const THEME_COLORS = { light: '#fff', sepia: 'rgb(247, 231, 199)', dark: 'rgb(36, 41, 47)' }

export type Theme = keyof typeof THEME_COLORS

export const isTheme = (value: unknown): value is Theme => Object.hasOwn(THEME_COLORS, String(value))

export const isNight = (now = new Date()): boolean => now.getHours() > 21 || now.getHours() < 6

/** `chosen` is what the user has chosen for this time of the day. */
export function chooseTheme(chosen: unknown, darkMode: unknown, now = new Date()): Theme {
  if (isTheme(chosen)) return chosen
  return darkMode === 1 || darkMode === true || isNight(now) ? 'dark' : 'light'
}
