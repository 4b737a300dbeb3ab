/** The fields of a login are searched at every use: pages rebuild their forms. */

export interface LoginFields {
  username: HTMLInputElement
  password: HTMLInputElement
}

const NAMING_ATTRIBUTES = ['name', 'formcontrolname', 'id', 'placeholder', 'aria-label']
const USERNAME_WORDS = /user|name|mail|login|auth|identifier|account|acct/
/** From the surest to those that also ask for a person's name. "user_name" may be the name of a user's record. */
const SURE_WORDS = [/(user ?name|user ?id|user|login)\W*$/, /mail/, /user|login|auth|identifier|account|acct/]

const checkAttributes = (input: Element, words: RegExp): boolean =>
  NAMING_ATTRIBUTES.some(attribute => words.test(input.getAttribute(attribute)?.toLowerCase() ?? ''))

const autocompleteOf = (input: Element) => input.getAttribute('autocomplete')
const isPassword = ({ type }: HTMLInputElement) => type === 'password'
const isNewPassword = (input: Element) => autocompleteOf(input) === 'new-password'

const isUsername = (input: HTMLInputElement) =>
  ['text', 'email'].includes(input.type) &&
  checkAttributes(input, USERNAME_WORDS) &&
  !checkAttributes(input, /confirm|filename/)

function doubtOf(input: HTMLInputElement): number {
  if (autocompleteOf(input) === 'username') return -1
  const rank = SURE_WORDS.findIndex(words => checkAttributes(input, words))
  return rank < 0 ? SURE_WORDS.length : rank
}

/** Those of the same form, wherever they stand, or all that have none. */
const inputsBeside = (input: HTMLInputElement): HTMLInputElement[] =>
  [...(input.getRootNode() as ParentNode & Node).querySelectorAll('input')].filter(
    ({ form }) => form === input.form,
  )

/** Some sites have one form around the whole page, or none, so those nearest to the password come first. */
export function getUsernameField(
  password: HTMLInputElement,
  isWanted: (input: HTMLInputElement) => boolean = () => true,
): HTMLInputElement | undefined {
  const candidates = inputsBeside(password).filter(input => isUsername(input) && isWanted(input))
  let near: HTMLInputElement[] = []
  for (let part = password.parentElement; part && near.length === 0; part = part.parentElement)
    near = candidates.filter(input => part?.contains(input))
  return (near.length > 0 ? near : candidates).toSorted((a, b) => doubtOf(a) - doubtOf(b))[0]
}

export function getPasswordConfirmationField(primary: HTMLInputElement): HTMLInputElement | undefined {
  const inputs = inputsBeside(primary)
  const marked = inputs.filter(isNewPassword)
  const isConfirmation = (input: HTMLInputElement) =>
    isPassword(input) && checkAttributes(input, /confirm|retype|repeat/)
  const candidates = marked.length > 0 ? marked : [inputs.find(isConfirmation)]
  return candidates.find(field => field !== primary)
}

/** Of the passwords that a form sends, the one that opens the account from then on. */
export function getLastingPassword(
  passwords: readonly HTMLInputElement[],
  generated: string,
): HTMLInputElement | undefined {
  const isRepeated = (input: HTMLInputElement) =>
    passwords.some(other => other !== input && other.value === input.value)
  return (
    passwords.find(isNewPassword) ??
    passwords.find(isRepeated) ??
    passwords.find(input => checkAttributes(input, /new/)) ??
    passwords.find(({ value }) => value === generated) ??
    passwords.find(input => autocompleteOf(input) !== 'current-password') ??
    passwords[0]
  )
}

/** Not one for signing up or for changing a password. */
const isForSigningIn = ({ password }: LoginFields) =>
  !isNewPassword(password) && getPasswordConfirmationField(password) === undefined

/** Those that `beside` belongs to, or else those for signing in. Forms come before loose inputs. */
export function getLoginFields(beside?: Element | null): LoginFields | undefined {
  const inputs = [...document.querySelectorAll('input')].filter(isPassword)
  const logins: LoginFields[] = []
  for (const password of [...inputs.filter(({ form }) => form), ...inputs.filter(({ form }) => !form)]) {
    const username = getUsernameField(password)
    if (username && !logins.some(login => login.username === username)) logins.push({ username, password })
  }
  return (
    logins.find(({ username, password }) => beside === username || beside === password) ??
    logins.find(isForSigningIn) ??
    logins[0]
  )
}

/** What may be filled unasked. A page that asks for a new password anywhere is none to sign in at. */
export function getSignInFields(): LoginFields | undefined {
  const login = getLoginFields()
  const isSignIn = login && isForSigningIn(login) && !document.querySelector('[autocomplete="new-password"]')
  return isSignIn ? login : undefined
}
