import {
  isSecretField,
  isUnlikeText,
  type PasswordState,
  SECRET_MARK,
} from '../../messages/tabs/passwordFields.ts'
import { receive } from './line.ts'

/** What each password field held last. To show it, a page may change the field, make another, or write it out. */
const entered = new Map<HTMLInputElement, string>()

/** All fields that a script of this document can reach. */
function* fieldsIn(root: Document | ShadowRoot): Generator<HTMLInputElement> {
  for (const element of root.querySelectorAll('*')) {
    if (element.localName === 'input') yield element as HTMLInputElement
    // A frame that a script has filled never loads, so the main process may not know of it.
    const inner = element.shadowRoot ?? (element as HTMLIFrameElement).contentDocument
    if (inner) yield* fieldsIn(inner)
  }
}

/** It stays one when the page changes its type to show what it holds. */
const isPasswordField = (field: HTMLInputElement) => isSecretField(field) || entered.has(field)

function remember(field: HTMLInputElement): void {
  if (isPasswordField(field)) entered.set(field, field.value)
}

const inRunningText = () => [...entered.values()].filter(isUnlikeText)

/** Beside a password field that is still shown, the same plain word is rather the user's name. */
const inOtherFields = () =>
  [...entered].flatMap(([field, value]) => (isUnlikeText(value) || !field.checkVisibility() ? value : []))

function readPasswords(marksThem: boolean): PasswordState {
  const known = inOtherFields()
  const secret = [...fieldsIn(document)].filter(
    field => field.value !== '' && (isPasswordField(field) || known.includes(field.value)),
  )
  if (marksThem) {
    for (const field of secret) {
      field.setAttribute(SECRET_MARK, '')
      remember(field)
    }
  }
  // biome-ignore lint/performance/useDomNodeTextContent: only what is drawn can be in a picture
  const isInText = inRunningText().some(password => document.body?.innerText.includes(password))
  return {
    isFilled: isInText || secret.length > 0,
    isRevealed: isInText || secret.some(({ type }) => type !== 'password'),
  }
}

export function answerForPasswords(): void {
  addEventListener(
    'input',
    event => {
      const [field] = event.composedPath()
      if (field instanceof HTMLInputElement) remember(field)
    },
    true,
  )
  receive('passwords', ({ marksThem }) => readPasswords(marksThem))
  receive('markPasswords', () => {
    if (entered.size > 0) readPasswords(true)
  })
  receive('hidePasswords', ({ text }) =>
    inRunningText().reduce((rest, password) => rest.replaceAll(password, '(filled)'), text),
  )
}
