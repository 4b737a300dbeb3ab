import { isSecretField } from '../../messages/tabs/passwordFields.ts'
import { wasPassword } from './revealed.ts'
import { isSensitive } from './sensitiveNames.ts'

const autocompleteOf = (field: Element) => field.getAttribute('autocomplete') ?? ''

/** Some lists keep the browser's own suggestions away from their field by naming it a password's. */
const isNamedPassword = (field: Element) =>
  /(current|new)-password/i.test(autocompleteOf(field)) && !field.matches('[role="combobox"]')

export const isPasswordField = (field: Element): boolean =>
  isSecretField(field) || wasPassword(field) || isNamedPassword(field)

/** Some sites hide a field of plain text, to keep saved passwords out of it. */
const isMasked = (field: Element) =>
  /disc|circle|square/.test(getComputedStyle(field).getPropertyValue('-webkit-text-security'))

export function isSensitiveField(field: Element): boolean {
  const names = ['name', 'id', 'placeholder', 'aria-label'].map(name => field.getAttribute(name) ?? '')
  const labels = [...((field as HTMLInputElement).labels ?? [])].map(label => label.textContent)
  return isSensitive(autocompleteOf(field), [...names, ...labels]) || isMasked(field)
}

/** What it holds is meant to be kept nowhere. */
export const isSecret = (field: Element): boolean => isPasswordField(field) || isSensitiveField(field)
