import { isSecretField, type PasswordState, SECRET_MARK } from '../../messages/tabs/passwordFields.ts'
import { receive } from './line.ts'

/** All fields that a script of this document can reach. */
function* fieldsIn(root: Document | ShadowRoot): Generator<HTMLInputElement> {
  for (const element of root.querySelectorAll('*')) {
    if (element.localName === 'input') yield element as HTMLInputElement
    // A frame that a script has filled never loads, so the main process may not know of it.
    const inner = element.shadowRoot ?? (element as HTMLIFrameElement).contentDocument
    if (inner) yield* fieldsIn(inner)
  }
}

function readPasswords(marksThem: boolean): PasswordState {
  const filled = [...fieldsIn(document)].filter(({ value }) => value !== '')
  const secret = filled.filter(isSecretField)
  if (marksThem) for (const field of secret) field.setAttribute(SECRET_MARK, '')
  return { isFilled: secret.length > 0, isRevealed: secret.some(({ type }) => type !== 'password') }
}

export function answerForPasswords(): void {
  receive('passwords', ({ marksThem }) => readPasswords(marksThem))
}
