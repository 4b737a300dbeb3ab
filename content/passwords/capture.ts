import { getLoginFields } from './fields.ts'

export function reportLogin(username: string, password: string): void {
  const auto = !navigator.userActivation.hasBeenActive
  corvellaPage.send('password-form-filled', { username, password, auto })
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
