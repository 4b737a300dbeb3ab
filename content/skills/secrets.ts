import { isSecretField } from '../../messages/tabs/passwordFields.ts'
import { isSensitive } from './sensitiveNames.ts'

/** A "show password" button makes a text field of one. */
const oncePassword = new WeakSet<Node>()

const retyped = new MutationObserver(changes => {
  for (const { target, oldValue } of changes)
    if (oldValue?.toLowerCase() === 'password') oncePassword.add(target)
})

const autocompleteOf = (field: Element) => field.getAttribute('autocomplete') ?? ''

/** Such a button may be pressed before a recording begins. The user reaches it by the pointer or by the focus. */
export function rememberPasswordFields(): void {
  const note = () => {
    for (const field of document.getElementsByTagName('input'))
      if (field.type === 'password') oncePassword.add(field)
  }
  for (const type of ['pointerdown', 'focusin'])
    addEventListener(type, note, { capture: true, passive: true })
}

/** Also sees what scripts do unasked, at a cost to every change of an attribute in the page. */
export function followFieldTypes(isOn: boolean): void {
  if (isOn) retyped.observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true })
  else retyped.disconnect()
}

/** Some lists keep the browser's own suggestions away from their field by naming it a password's. */
const isNamedPassword = (field: Element) =>
  /(current|new)-password/i.test(autocompleteOf(field)) && !field.matches('[role="combobox"]')

export const isPasswordField = (field: Element): boolean =>
  isSecretField(field) || oncePassword.has(field) || isNamedPassword(field)

/** Whether a field belongs to a form with a password, or stands outside of all forms like one. */
export function isBesidePassword(field: Element): boolean {
  const { form } = field as Partial<HTMLInputElement>
  // A form that is sent may have left the page.
  const others = form
    ? [...form.elements]
    : [...document.querySelectorAll('input')].filter(each => !each.form)
  return others.some(isPasswordField)
}

export function isSensitiveField(field: Element): boolean {
  const names = ['name', 'id', 'placeholder', 'aria-label'].map(name => field.getAttribute(name) ?? '')
  const labels = [...((field as HTMLInputElement).labels ?? [])].map(label => label.textContent)
  return isSensitive(autocompleteOf(field), [...names, ...labels].join(' '))
}
