import { ANYTHING } from '../../messages/skills.ts'
import { noteAsPassword } from '../pageElements/revealed.ts'
import { isPasswordField, isSensitiveField } from '../pageElements/secretFields.ts'
import { replayedTexts } from '../pageElements/surroundings.ts'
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

/**
 * Whether a field belongs to a form with a password, or stands outside of all forms like one. What a replay has typed, such as
 * a card's number, is marked as one only for the agent.
 */
export const isBesidePassword = (field: Element): boolean =>
  inputsBeside(field).some(each => isPasswordField(each) && !replayedTexts.has(each))

/** A shorter one stands in many a text by chance. */
const MIN_LENGTH = 3
/** The numbers of cards, codes and the like that were entered in this document. */
const entered = new Set<string>()

const lettersOf = (secret: string) => secret.match(/\w/g) ?? []

/** "4111 1111" for "41111111" */
const asWritten = (secret: string) =>
  new RegExp(`(?<!\\w)${lettersOf(secret).join('[^\\w\\n]*')}(?!\\w)`, 'gi')

/** Many a page draws the card as its number is typed. What a step says of the page must not hold that. */
export function withoutSecrets<Step extends object>(step: Step): Step {
  for (const field of document.querySelectorAll<HTMLInputElement>('input, textarea'))
    if (isSensitiveField(field) && lettersOf(field.value).length >= MIN_LENGTH) entered.add(field.value)
  const secrets = [...entered].map(asWritten)
  const strike = (text: string) => secrets.reduce((told, secret) => told.replace(secret, ANYTHING), text)
  const clean = (_key: string, value: unknown) => (typeof value === 'string' ? strike(value) : value)
  return secrets.length > 0 ? JSON.parse(JSON.stringify(step), clean) : step
}
