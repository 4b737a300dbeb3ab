import type { SentName } from '../../messages/passwords.ts'
import { isTyped } from './entered.ts'
import {
  formOf,
  getNameSentWith,
  getOnlyPassword,
  inputsBeside,
  inputsIn,
  isCalledOtherwise,
  isMarked,
  isPassword,
  isSeen,
  isUsername,
} from './fields.ts'
import { findControl } from './scriptedSending.ts'

/**
 * The name that the user has sent where no password was asked for. It belongs to the password that is asked for next, and
 * to no other: a token, the key of a network or the password of somebody else may follow.
 */
let sent: SentName | undefined

/** Some sites number their fields anew each time, and change what stands in or beside them. */
const marksOf = (password: HTMLInputElement) => [
  password.name,
  password.autocomplete,
  isCalledOtherwise(password),
]

/**
 * The same for a password that was refused and is asked for again, also on the next page, and for all that are asked for
 * at once, such as a memorable word.
 */
function keyOf(password: HTMLInputElement): string {
  const action = formOf(password)?.getAttribute('action') ?? ''
  const asked = inputsBeside(password).filter(isPassword)
  return JSON.stringify([URL.parse(action, document.baseURI)?.pathname, ...asked.map(marksOf)])
}

export function getNameOfStepBefore(password: HTMLInputElement): string | undefined {
  const isOther = sent?.passwordKey !== undefined && sent.passwordKey !== keyOf(password)
  return isOther ? undefined : sent?.name
}

/** The password's field in the second step of a sign-in, where it is known whose password that is. */
export function getPasswordStep(): { username: string; password: HTMLInputElement } | undefined {
  const password = getOnlyPassword()
  const username = password && (getNameSentWith(password) ?? getNameOfStepBefore(password))
  return username ? { username, password } : undefined
}

/**
 * Only a field that the site itself marks for it counts: an address for a newsletter or a text to search for would be
 * saved as the name of an account.
 */
const isMarkedName = (input: HTMLInputElement) =>
  isMarked(input, 'username') && isUsername(input) && isSeen(input)

/**
 * The name that a press or a form sends. A link may choose another account, and so may a button beside a name that the
 * user has not typed.
 */
function findSentName(event: Event): string | undefined {
  const isForm = event.type === 'submit'
  const controls = isForm ? 'form' : 'button, input, [role="button"]'
  const control = event.composedPath().find(part => part instanceof Element && part.matches(controls))
  if (!control) return undefined
  const form = isForm ? control : formOf(control as Element)
  const isSent = (input: HTMLInputElement) =>
    formOf(input) === form && isMarkedName(input) && (isForm || isTyped(input))
  return [...document.querySelectorAll('input')].find(isSent)?.value
}

/** A click on plain text chooses no other account, and the second one of a double click belongs to the first. */
const mayChooseAnother = (event: Event) =>
  event instanceof UIEvent && event.detail < 2 && findControl(event.composedPath()) !== undefined

/** Follows a sign-in that asks for the name first. */
export function followSteps(): void {
  function note(name: SentName | undefined): void {
    sent = name
    corvellaPage.send('password-name-sent', name ?? null)
  }

  function noteSending(event: Event): void {
    if (!event.isTrusted || (event instanceof KeyboardEvent && event.key !== 'Enter')) return
    const name = findSentName(event)
    if (!name && !(sent && mayChooseAnother(event))) return
    const isPasswordSeen = inputsIn(document).some(input => isPassword(input) && isSeen(input))
    if (!isPasswordSeen) note(name ? { name } : undefined)
  }

  /** Ties the name to the password that is entered for it, and forgets it once another name is typed. */
  function noteEntry(event: Event): void {
    const [field] = event.composedPath()
    if (!sent || !(field instanceof HTMLInputElement)) return
    if (isPassword(field)) note({ name: sent.name, passwordKey: sent.passwordKey ?? keyOf(field) })
    else if (event.isTrusted && isUsername(field)) note(undefined)
  }

  for (const type of ['click', 'keydown', 'submit']) addEventListener(type, noteSending, true)
  addEventListener('input', noteEntry, true)
  corvellaPage.on('password-name-before', name => {
    sent ??= name
  })
}
