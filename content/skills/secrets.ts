import { noteAsPassword } from '../pageElements/revealed.ts'
import { isPasswordField, isSecret } from '../pageElements/secretFields.ts'
import { replayedTexts } from '../pageElements/surroundings.ts'
import { inputsBeside } from '../passwords/fields.ts'
import { isTextField } from './targets.ts'

const retyped = new MutationObserver(changes => {
  for (const { target, oldValue } of changes)
    if (oldValue?.toLowerCase() === 'password') noteAsPassword(target)
})

/** Also sees what scripts do unasked, at a cost to every change of an attribute in the page. */
export function followFieldTypes(isOn: boolean): void {
  if (isOn) retyped.observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true })
  else retyped.disconnect()
}

/**
 * Whether a field belongs to a form with a password, or stands outside of all forms like one. What a replay has typed, such as
 * a card's number, is marked as one only for the agent.
 */
export const isBesidePassword = (field: Element): boolean =>
  inputsBeside(field).some(each => isPasswordField(each) && !replayedTexts.has(each))

/** The site may write them out later, also on its next page. */
export const heldSecrets = (): string[] =>
  [...document.querySelectorAll('input, textarea')].flatMap(field =>
    isTextField(field) && field.value && isSecret(field) ? field.value : [],
  )
