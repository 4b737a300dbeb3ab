import type { Login } from '../../messages/passwords.ts'
import { getLoginFields } from './fields.ts'

let reported: Login | undefined

/** Without the user's hand a page does not bring back a bar that they have closed. */
export function reportLogin(username: string, password: string): void {
  const isKnown = reported?.username === username && reported.password === password
  if (isKnown && !navigator.userActivation.isActive) return
  reported = { username, password }
  corvellaPage.send('password-form-filled', reported)
}

function handleFormSubmit(): void {
  const fields = getLoginFields()
  if (fields?.username.value && fields.password.value)
    reportLogin(fields.username.value, fields.password.value)
}

const isSubmitButton = (target: EventTarget) =>
  target instanceof HTMLButtonElement && target.getAttribute('type') === 'submit' && !target.disabled

/** Reports logins as they are submitted; one sign-in may be reported several times. */
export function watchSubmissions(): void {
  let isTyping = false
  const noteTyping = () => {
    isTyping = true
    setTimeout(() => {
      isTyping = false
    })
  }
  addEventListener('submit', handleFormSubmit, true)
  addEventListener('click', event => event.composedPath().some(isSubmitButton) && handleFormSubmit(), true)
  // `form.submit()` raises only this event. So does a page that reads its form after each key, which is no sign-in.
  addEventListener('formdata', () => isTyping || handleFormSubmit(), true)
  addEventListener('input', noteTyping, true)
}
