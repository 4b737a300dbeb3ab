/** The fields of a login are searched at every use: pages rebuild their forms. */

const NAMING_ATTRIBUTES = ['name', 'formcontrolname', 'id', 'placeholder', 'aria-label']
const USERNAME_WORDS = ['user', 'name', 'mail', 'login', 'auth', 'identifier', 'account', 'acct']

function checkAttributes(input: Element, words: readonly string[]): boolean {
  return NAMING_ATTRIBUTES.some(attribute => {
    const value = input.getAttribute(attribute)?.toLowerCase()
    return value !== undefined && words.some(word => value.includes(word))
  })
}

/** Inputs of forms come before loose ones. Without match words every input of the types matches. */
function getBestInput(
  matchWords: readonly string[],
  exclusionWords: readonly string[],
  types: readonly string[],
): HTMLInputElement | undefined {
  const candidates = [
    ...document.querySelectorAll<HTMLInputElement>('form input'),
    ...document.querySelectorAll('input'),
  ]
  return candidates.find(
    input =>
      types.includes(input.type) &&
      (matchWords.length === 0 || checkAttributes(input, matchWords)) &&
      !checkAttributes(input, exclusionWords),
  )
}

export const getBestUsernameField = (): HTMLInputElement | undefined =>
  getBestInput(USERNAME_WORDS, ['confirm', 'filename'], ['text', 'email'])

export const getBestPasswordField = (): HTMLInputElement | undefined => getBestInput([], [], ['password'])

/** Both fields, or nothing. */
export function getLoginFields(): { username: HTMLInputElement; password: HTMLInputElement } | undefined {
  const password = getBestPasswordField()
  const username = password && getBestUsernameField()
  return password && username && { username, password }
}

export function getPasswordConfirmationField(primary: HTMLInputElement): HTMLInputElement | undefined {
  const marked = [...document.querySelectorAll<HTMLInputElement>('[autocomplete="new-password"]')]
  const candidates = marked.length > 0 ? marked : [getBestInput(['confirm', 'retype'], [], ['password'])]
  return candidates.find(field => field !== primary)
}

/** Not one for signing up or for changing a password. */
export function isSignInForm(): boolean {
  const password = getLoginFields()?.password
  if (!password || password.getAttribute('autocomplete') === 'new-password') return false
  return getPasswordConfirmationField(password) === undefined
}
