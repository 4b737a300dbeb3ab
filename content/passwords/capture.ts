import type { SentLogin } from '../../messages/passwords.ts'
import { followPasswords, isChanging, isTyped, isTypedOrFilled } from './entered.ts'
import {
  type Forms,
  formOf,
  getLastingPassword,
  getNameSentWith,
  getNewPassword,
  getReplaced,
  getUsernameField,
  isCalledCode,
  isPassword,
  isSeen,
  isSurelyUsername,
  isToConfirm,
  mayOnlyConfirm,
  partsAround,
  prefer,
  readForms,
  usernamesAmong,
} from './fields.ts'
import { isGenerated } from './generated.ts'
import { noteSent, textOf } from './passwordText.ts'
import { followScripts } from './scriptedSending.ts'
import { getNameOfStepBefore } from './steps.ts'

let reported: SentLogin | undefined

const isReported = ({ username, password, replaced }: SentLogin) =>
  reported !== undefined &&
  reported.username === username &&
  reported.password === password &&
  reported.replaced === replaced

/** Without the user's hand a page does not bring back a bar that they have closed. */
function reportLogin(login: SentLogin): void {
  if (isReported(login) && !navigator.userActivation.isActive) return
  reported = login
  corvellaPage.send('password-form-filled', login)
}

const isFilled = (field: HTMLInputElement) => textOf(field) !== ''

/** The user's own come first. The page may have put them away by now. */
function getEntered(passwords: readonly HTMLInputElement[]): HTMLInputElement[] {
  const entered = prefer(passwords.filter(isFilled), input => isTyped(input) || isSeen(input))
  return [...entered.filter(isTyped), ...entered.filter(input => !isTyped(input))]
}

/** As the user has entered it: a page would learn from the answer whether it has guessed one. */
function readChange(password: HTMLInputElement, entered: readonly HTMLInputElement[], isNamed: boolean) {
  const replaced = getReplaced(password, entered)
  if (!replaced || !isTypedOrFilled(replaced)) return undefined
  return { replaced: textOf(replaced), mayOnlyConfirm: mayOnlyConfirm(replaced, password, isNamed) }
}

function readLogin(passwords: readonly HTMLInputElement[], forms: Forms): SentLogin | undefined {
  const entered = getEntered(passwords)
  const password = getLastingPassword(entered)
  if (!password) return undefined
  const beside = forms.get(formOf(password)) ?? []
  const usernameOf = usernamesAmong(beside)
  const isAskedForName = usernameOf(password) !== undefined
  if (!isAskedForName && isCalledCode(password)) return undefined
  const field = usernameOf(password, isFilled)
  const unseen = field ? undefined : getNameSentWith(password, beside)
  const username = field?.value ?? unseen ?? (isAskedForName ? undefined : getNameOfStepBefore(password))
  // A name that stands in the form may be that of a person. One that the user has typed may be that of a new account.
  const isSureName = field ? isSurelyUsername(field) : username !== undefined
  const isOther = (input: HTMLInputElement) => input !== field && isFilled(input) && isSurelyUsername(input)
  const otherName = field?.matches(':read-only') ? usernameOf(password, isOther)?.value : undefined
  // The user may be confirming by their own password what they do with the account that the page names.
  const isNamedByPage = field ? !isTyped(field) : unseen !== undefined
  const mayBeOfOther = isNamedByPage && password !== getNewPassword(entered)
  if (mayBeOfOther && isToConfirm(password)) return undefined
  const change = field && isTyped(field) ? undefined : readChange(password, entered, isSureName)
  if (!username && !change && !isGenerated(password)) return undefined
  return {
    username: username || (isGenerated(password) ? '' : undefined),
    otherName,
    password: textOf(password),
    ...change,
    isSureName,
    mayBeOfOther,
  }
}

function reportEntered(passwords: readonly HTMLInputElement[], forms: Forms): void {
  const login = readLogin(passwords, forms)
  if (!login) return
  reportLogin(login)
  noteSent()
}

/** Some pages copy what stands outside of all forms into one that nobody sees. */
function reportForm(sent: HTMLFormElement): void {
  const forms = readForms()
  const passwordsOf = (form: HTMLFormElement | null) => forms.get(form)?.filter(isPassword) ?? []
  const own = passwordsOf(sent)
  reportEntered(own.length > 0 ? own : passwordsOf(null), forms)
}

/** A button without a form sends what stands nearest to it. */
function reportNearest(path: readonly EventTarget[]): void {
  const forms = readForms()
  const passwords = [...forms.values()].flat().filter(isPassword)
  const places = passwords.map(password => ({ password, parts: partsAround(password) as EventTarget[] }))
  const nearest = path.find(part => places.some(({ parts }) => parts.includes(part)))
  const entered = places.filter(({ parts }) => parts.includes(nearest!)).map(({ password }) => password)
  reportEntered(entered, forms)
}

const isSubmitButton = (target: EventTarget): target is HTMLButtonElement =>
  target instanceof HTMLButtonElement && target.getAttribute('type') === 'submit' && !target.disabled

function handleClick(event: Event): void {
  const path = event.composedPath()
  const button = path.find(isSubmitButton)
  const form = button && formOf(button)
  if (form) reportForm(form)
  else if (button) reportNearest(path.slice(path.indexOf(button)))
}

const handleSubmit = ({ target }: Event) => reportForm(target as HTMLFormElement)

/** The password that was filled last, and all that go to the same account. */
function readLoginOf(entered: HTMLInputElement): SentLogin | undefined {
  const forms = readForms()
  const beside = forms.get(formOf(entered)) ?? []
  const usernameOf = usernamesAmong(beside)
  const username = usernameOf(entered, isFilled)
  const isOfAccount = (each: HTMLInputElement) =>
    isPassword(each) && isFilled(each) && usernameOf(each, isFilled) === username
  return readLogin(beside.filter(isOfAccount), forms)
}

/** Reports a password as soon as it is made: a page may send it in a way that nobody sees. */
export function reportGenerated(field: HTMLInputElement): void {
  reportLogin({
    ...readLoginOf(field),
    username: getUsernameField(field)?.value ?? getNameSentWith(field) ?? '',
    password: field.value,
  })
}

/** Reports logins as they are submitted; one sign-in may be reported several times. */
export function watchSubmissions(): void {
  addEventListener('submit', handleSubmit, true)
  addEventListener('click', handleClick, true)
  // `form.submit()` raises only this event. So does a page that reads its form after each key, which is no sign-in.
  addEventListener('formdata', ({ target }) => isChanging() || reportForm(target as HTMLFormElement), true)
  followPasswords((path, isFirst) => {
    // A form in a component is heard only there.
    for (const part of path)
      if (part instanceof ShadowRoot) part.addEventListener('submit', handleSubmit, true)
    if (isFirst) followScripts(readLoginOf, login => isReported(login) || reportLogin(login))
  })
}
