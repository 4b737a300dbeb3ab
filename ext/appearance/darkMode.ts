const CHOICES = [-1, 0, 1, 2] as const

/** Never, at night, always, or as the system says. */
export type DarkMode = (typeof CHOICES)[number]

/** The choice that a stored value of the setting `darkMode` stands for, if any. It was once a tick box. */
export function darkModeOf(stored: unknown): DarkMode | undefined {
  if (stored === true) return 1
  if (stored === false || stored === undefined || stored === null) return 2
  return CHOICES.find(choice => String(choice) === String(stored))
}
