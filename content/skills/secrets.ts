import { isSecretField } from '../../messages/tabs/passwordFields.ts'
import { inputsBeside } from '../passwords/fields.ts'
import { noteAsPassword, wasPassword } from '../passwords/revealed.ts'
import { isSensitive } from './sensitiveNames.ts'

const retyped = new MutationObserver(changes => {
  for (const { target, oldValue } of changes)
    if (oldValue?.toLowerCase() === 'password') noteAsPassword(target)
})

const autocompleteOf = (field: Element) => field.getAttribute('autocomplete') ?? ''

/** Also sees what scripts do unasked, at a cost to every change of an attribute in the page. */
export function followFieldTypes(isOn: boolean): void {
  if (isOn) retyped.observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true })
  else retyped.disconnect()
}

/** Some lists keep the browser's own suggestions away from their field by naming it a password's. */
const isNamedPassword = (field: Element) =>
  /(current|new)-password/i.test(autocompleteOf(field)) && !field.matches('[role="combobox"]')

export const isPasswordField = (field: Element): boolean =>
  isSecretField(field) || wasPassword(field) || isNamedPassword(field)

/** Whether a field belongs to a form with a password, or stands outside of all forms like one. */
export const isBesidePassword = (field: Element): boolean => inputsBeside(field).some(isPasswordField)

export function isSensitiveField(field: Element): boolean {
  const names = ['name', 'id', 'placeholder', 'aria-label'].map(name => field.getAttribute(name) ?? '')
  const labels = [...((field as HTMLInputElement).labels ?? [])].map(label => label.textContent)
  return isSensitive(autocompleteOf(field), [...names, ...labels].join(' '))
}
