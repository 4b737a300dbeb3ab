import { noteAsPassword } from '../pageElements/revealed.ts'
import { isPasswordField } from '../pageElements/secretFields.ts'
import { inputsBeside } from '../passwords/fields.ts'

const retyped = new MutationObserver(changes => {
  for (const { target, oldValue } of changes)
    if (oldValue?.toLowerCase() === 'password') noteAsPassword(target)
})

/** Also sees what scripts do unasked, at a cost to every change of an attribute in the page. */
export function followFieldTypes(isOn: boolean): void {
  if (isOn) retyped.observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true })
  else retyped.disconnect()
}

/** Whether a field belongs to a form with a password, or stands outside of all forms like one. */
export const isBesidePassword = (field: Element): boolean => inputsBeside(field).some(isPasswordField)
