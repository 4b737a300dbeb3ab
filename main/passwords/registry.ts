import { BUILT_IN, currentPasswordManager, type ManagerName } from '../../ext/settings/passwords.ts'
import { settings } from '../settings/settings.ts'
import type { PasswordManager } from './manager.ts'

/** Each comes with its first use. */
const managers = {
  Bitwarden: async () => (await import('./tools/bitwarden.ts')).bitwarden,
  '1Password': async () => (await import('./tools/onePassword.ts')).onePassword,
  [BUILT_IN]: async () => (await import('./keychain.ts')).keychain,
  Lockhaven: async () => (await import('./lockhaven/lockhaven.ts')).lockhaven,
} satisfies Record<ManagerName, () => Promise<PasswordManager>>

export const loadManager = <Name extends ManagerName>(name: Name) =>
  managers[name]() as ReturnType<(typeof managers)[Name]>

/** The user's choice, read at every decision; nothing when they want none. */
export function activeManagerName(): ManagerName | undefined {
  const name = currentPasswordManager(settings.get('passwordManager'))
  return name === 'none' ? undefined : name
}
