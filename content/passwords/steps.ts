import {
  getNameSentWith,
  getOnlyPassword,
  inputsBeside,
  inputsIn,
  isMarked,
  isPassword,
  isSeen,
  isUsername,
} from './fields.ts'

/** What the user has entered as their name where no password was asked for yet. */
let nameOfStepBefore: string | undefined

export const getNameOfStepBefore = (): string | undefined => nameOfStepBefore

/** The password's field in the second step of a sign-in, where it is known whose password that is. */
export function getPasswordStep(): { username: string; password: HTMLInputElement } | undefined {
  const password = getOnlyPassword()
  const username = password && (getNameSentWith(password) ?? nameOfStepBefore)
  return username ? { username, password } : undefined
}

const isSeenPassword = (input: HTMLInputElement) => isPassword(input) && isSeen(input)

/**
 * Only a field that the site itself marks for it counts: an address for a newsletter or a text to search for would be
 * saved as the name of an account.
 */
const isFirstStep = (field: HTMLInputElement): boolean =>
  isMarked(field, 'username') && isUsername(field) && !inputsBeside(field).some(isSeenPassword)

/** Follows a sign-in that asks for the name first. */
export function followSteps(): void {
  function noteName(name: string, isOfFirstStep: boolean): void {
    nameOfStepBefore = isOfFirstStep ? name : undefined
    corvellaPage.send('password-name-entered', { name, isFirstStep: isOfFirstStep })
  }

  function onChange({ target, isTrusted }: Event): void {
    if (isTrusted && target instanceof HTMLInputElement && isUsername(target))
      noteName(target.value, isFirstStep(target))
  }

  /** The site or the browser may have filled the name in, and the next page may ask for a refused password again. */
  function onSubmit({ target, isTrusted }: Event): void {
    if (!isTrusted || !(target instanceof HTMLFormElement)) return
    const fields = [...target.elements].filter(field => field instanceof HTMLInputElement)
    const name = fields.some(isSeenPassword) ? nameOfStepBefore : fields.find(isFirstStep)?.value
    if (name) noteName(name, true)
  }

  /** The press may lead to the password, also without a form. Where neither is asked for, it may choose another account. */
  function notePress({ isTrusted }: Event): void {
    if (!isTrusted) return
    const field = [...document.querySelectorAll('input')].find(each => isFirstStep(each) && isSeen(each))
    if (field) nameOfStepBefore = field.value || undefined
    else if (nameOfStepBefore && !inputsIn(document).some(isSeenPassword)) nameOfStepBefore = undefined
  }

  addEventListener('change', onChange, true)
  addEventListener('submit', onSubmit, true)
  addEventListener('click', notePress, true)
  corvellaPage.on('password-name-before', name => {
    nameOfStepBefore ??= name
  })
}
