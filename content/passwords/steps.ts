import { getLastEntered } from './entered.ts'
import { getNameSentWith, getOnlyPassword, inputsBeside, isMarked, isPassword, isUsername } from './fields.ts'

/** What the user has entered as their name where no password was asked for yet. */
let nameOfStepBefore: string | undefined
/** How often they may still press something before the password: whoever goes back may choose another account. */
let presses = 0

export const getNameOfStepBefore = (): string | undefined => nameOfStepBefore

/** The password's field in the second step of a sign-in, where it is known whose password that is. */
export function getPasswordStep(): { username: string; password: HTMLInputElement } | undefined {
  const password = getOnlyPassword()
  const username = password && (getNameSentWith(password) ?? nameOfStepBefore)
  return username ? { username, password } : undefined
}

/**
 * Only a field that the site itself marks for it counts: an address for a newsletter or a text to search for would be
 * saved as the name of an account.
 */
const isFirstStep = (field: HTMLInputElement): boolean =>
  isMarked(field, 'username') && !inputsBeside(field).some(each => isPassword(each) && each.checkVisibility())

/** Follows a sign-in that asks for the name first. */
export function followSteps(): void {
  function noteName(field: HTMLInputElement, pressesToCome: number): void {
    nameOfStepBefore = isFirstStep(field) ? field.value : undefined
    presses = pressesToCome
    corvellaPage.send('password-name-entered', {
      name: field.value,
      isFirstStep: nameOfStepBefore !== undefined,
    })
  }

  function onChange({ target, isTrusted }: Event): void {
    if (isTrusted && target instanceof HTMLInputElement && isUsername(target)) noteName(target, 1)
  }

  /** The site or the browser may have filled the name in. */
  function onSubmit({ target, isTrusted }: Event): void {
    if (!isTrusted || !(target instanceof HTMLFormElement)) return
    const fields = [...target.elements].filter(field => field instanceof HTMLInputElement)
    const field = fields.find(each => isUsername(each) && isFirstStep(each))
    if (field?.value) noteName(field, 0)
  }

  function notePress({ target, isTrusted }: Event): void {
    const isInField = target instanceof Element && target.matches(':read-write')
    // A refused password is entered again.
    if (!isTrusted || isInField || getLastEntered()) return
    if (presses === 0) nameOfStepBefore = undefined
    else presses -= 1
  }

  addEventListener('change', onChange, true)
  addEventListener('submit', onSubmit, true)
  addEventListener('click', notePress, true)
  corvellaPage.on('password-name-before', name => {
    nameOfStepBefore ??= name
  })
}
