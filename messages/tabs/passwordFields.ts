/** On a field that held a password. It stays when the page turns the field into one of plain text. */
export const SECRET_MARK = 'data-corv-secret'

export const isSecretField = (field: Element): boolean =>
  field.hasAttribute(SECRET_MARK) ||
  (field.localName === 'input' && (field as HTMLInputElement).type === 'password')

/** Shorter passwords and plain words are found in ordinary text and addresses, and could be guessed by the gaps. */
export const isUnlikeText = (password: string): boolean =>
  password.length >= 8 && !/^(\p{L}{1,15}|\d+)$/u.test(password)

export interface PasswordState {
  /** A field holds a password: a script in the page could read it. */
  isFilled: boolean
  /** A field shows one as plain text: it would be in a picture. */
  isRevealed: boolean
}
