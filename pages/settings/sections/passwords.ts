import { BUILT_IN, currentPasswordManager, passwordManagers } from '../../../ext/settings/passwords.ts'
import { l } from '../../../localization/index.ts'
import { askProgram } from '../../shared/program.ts'
import { settings } from '../../shared/settings.ts'
import { change } from '../change.ts'
import { picker, row } from '../controls.ts'
import type { Section } from '../section.ts'

export function passwords(): Section {
  const select = picker(passwordManagers)
  select.id = 'selected-password-manager'
  select.addEventListener('change', () => change('passwordManager', { name: select.value }))

  const viewLink = document.createElement('button')
  viewLink.id = 'keychain-view-link'
  viewLink.type = 'button'
  viewLink.className = 'button'
  viewLink.textContent = l('keychainViewPasswords')
  viewLink.addEventListener('click', () => askProgram({ message: 'showCredentialList' }))

  settings.listen('passwordManager', stored => {
    select.value = currentPasswordManager(stored)
    viewLink.hidden = select.value !== BUILT_IN
  })

  return {
    id: 'passwords',
    heading: l('settingsPasswordAutoFillHeadline'),
    icon: 'carbon:password',
    rows: [row(l('settingsSelectPasswordManager'), select), viewLink],
  }
}
