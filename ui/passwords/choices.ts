import { currentPasswordManager, type ManagerChoice, neverSaveDomains } from '../../ext/settings/passwords.ts'
import { settings } from '../util/settings/settings.ts'

export const chosenManager = (): ManagerChoice => currentPasswordManager(settings.get('passwordManager'))

/** The domains for which the save bar never shows. */
export const neverSave = {
  list: (): string[] => neverSaveDomains(settings.get('passwordsNeverSaveDomains')),
  add: (domain: string): void =>
    settings.set('passwordsNeverSaveDomains', [...new Set([...neverSave.list(), domain])]),
  remove: (domain: string): void =>
    settings.set(
      'passwordsNeverSaveDomains',
      neverSave.list().filter(each => each !== domain),
    ),
}
