export const BUILT_IN = 'Built-in password manager'

/** What the `passwordManager` setting can name, in the order of the Settings page's list. */
export const passwordManagers = ['none', 'Bitwarden', '1Password', BUILT_IN, 'Lockhaven'] as const

export type ManagerChoice = (typeof passwordManagers)[number]
export type ManagerName = Exclude<ManagerChoice, 'none'>

/** Reads the `passwordManager` setting: without one the built-in manager works, with an unknown name none. */
export function currentPasswordManager(stored: unknown): ManagerChoice {
  if (stored === undefined || stored === null) return BUILT_IN
  return passwordManagers.find(name => name === (stored as { name?: unknown }).name) ?? 'none'
}

/** Reads the `passwordsNeverSaveDomains` setting. */
export const neverSaveDomains = (stored: unknown): string[] =>
  Array.isArray(stored) ? stored.filter(domain => typeof domain === 'string') : []
