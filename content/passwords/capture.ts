import type { Login } from '../../messages/passwords.ts'
import { getLastingPassword, getUsernameField } from './fields.ts'

let reported: Login | undefined
let generated = ''

/** Without the user's hand a page does not bring back a bar that they have closed. */
function reportLogin(username: string, password: string): void {
  const isKnown = reported?.username === username && reported.password === password
  if (isKnown && !navigator.userActivation.isActive) return
  reported = { username, password }
  corvellaPage.send('password-form-filled', reported)
}

/** A form that it is sent with may not tell which of its passwords is the new one. */
export function reportGenerated(username: string, password: string): void {
  generated = password
  reportLogin(username, password)
}

const isFilled = ({ value }: HTMLInputElement) => value !== ''

function reportEntered(passwords: readonly HTMLInputElement[]): void {
  const password = getLastingPassword(passwords.filter(isFilled), generated)
  const username = password && getUsernameField(password, isFilled)
  if (username) reportLogin(username.value, password.value)
}

const passwordsIn = (part: ParentNode) => [
  ...part.querySelectorAll<HTMLInputElement>('input[type="password"]:not([autocomplete="one-time-code"])'),
]

/** Some pages copy what stands outside of all forms into one that nobody sees. */
function reportForm(sent: EventTarget | null, root: ParentNode = document): void {
  const passwords = passwordsIn(root)
  const own = passwords.filter(({ form }) => form === sent)
  reportEntered(own.length > 0 ? own : passwords.filter(({ form }) => !form))
}

const isSubmitButton = (target: EventTarget): target is HTMLButtonElement =>
  target instanceof HTMLButtonElement && target.getAttribute('type') === 'submit' && !target.disabled

function handleClick(event: Event): void {
  const path = event.composedPath()
  const button = path.find(isSubmitButton)
  if (button?.form) reportForm(button.form, button.getRootNode() as ParentNode & Node)
  else if (button) {
    // It sends what stands nearest to it.
    const parts = path.slice(path.indexOf(button)).filter(part => part !== window) as (ParentNode & Node)[]
    reportEntered(parts.map(passwordsIn).find(passwords => passwords.length > 0) ?? [])
  }
}

/** Reports logins as they are submitted; one sign-in may be reported several times. */
export function watchSubmissions(): void {
  let isTyping = false
  const noteTyping = () => {
    isTyping = true
    setTimeout(() => {
      isTyping = false
    })
  }
  addEventListener('submit', ({ target }) => reportForm(target), true)
  addEventListener('click', handleClick, true)
  // `form.submit()` raises only this event. So does a page that reads its form after each key, which is no sign-in.
  addEventListener('formdata', ({ target }) => isTyping || reportForm(target), true)
  addEventListener('input', noteTyping, true)
}
