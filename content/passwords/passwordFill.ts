import type { Login } from '../../messages/passwords.ts'
import { whenLoaded } from '../page/whenLoaded.ts'
import { watchSubmissions } from './capture.ts'
import { getBestPasswordField, getBestUsernameField, getLoginFields, isSignInForm } from './fields.ts'
import { keepClicks } from './floatingBox.ts'
import { generateOnRequest } from './generator.ts'
import { offerKeyButton, showThatNothingIsSaved } from './keyButton.ts'
import { addFocusListener, listenForKeys } from './suggestionList.ts'

const TYPING_EVENTS = ['keydown', 'keypress', 'keyup', 'input', 'change']
/** A page that builds itself is looked at when it has been still for so long. */
const QUIET = 300
const WATCH_LIMIT = 30_000

function enter(field: HTMLInputElement | undefined, value: string): void {
  if (!field) return
  field.value = value
  for (const type of TYPING_EVENTS) field.dispatchEvent(new Event(type, { bubbles: true }))
}

function fillCredentials({ username, password }: Login): void {
  enter(getBestUsernameField(), username)
  enter(getBestPasswordField(), password)
}

function requestAutofill(): void {
  const fields = getLoginFields()
  if (fields) corvellaPage.send('password-autofill', { auto: false, username: fields.username.value })
  else corvellaPage.send('password-form-missing')
}

/** Overwrites nothing and leaves the focus alone. */
function fillUnasked(logins: Login[]): void {
  const [first] = logins
  const username = getBestUsernameField()
  if (!first || getBestPasswordField()?.value !== '') return
  const isOtherUser = username?.value && username.value !== first.username
  if (logins.length === 1 && !isOtherUser) fillCredentials(first)
  else if (username) addFocusListener(username, logins, fillCredentials)
}

function fillAsked(logins: Login[]): void {
  const [first] = logins
  const username = getBestUsernameField()
  if (!first) showThatNothingIsSaved()
  else if (logins.length === 1) {
    fillCredentials(first)
    getBestPasswordField()?.focus()
  } else if (username) {
    // Without the keyboard the page hears of no focus, and the list opens because the field has it already.
    username.focus()
    addFocusListener(username, logins, fillCredentials)
  }
}

/** Asks once, for a sign-in form that is there or comes soon. */
function watchForSignInForm(): void {
  let quiet: ReturnType<typeof setTimeout> | undefined
  const observer = new MutationObserver(() => {
    clearTimeout(quiet)
    quiet = setTimeout(maybeAutoFill, QUIET)
  })

  function maybeAutoFill(): boolean {
    if (!isSignInForm()) return false
    observer.disconnect()
    corvellaPage.send('password-autofill', { auto: true })
    return true
  }

  if (maybeAutoFill() || !document.body) return
  observer.observe(document.body, { childList: true, subtree: true })
  setTimeout(() => observer.disconnect(), WATCH_LIMIT)
}

/** Fills logins into the frame and reports the submitted ones. Which frame gets which, the main process decides. */
export function passwordFill(): void {
  generateOnRequest()
  corvellaPage.on('password-autofill-shortcut', requestAutofill)
  // Other documents would get no answer.
  if (!/^https?:$/.test(location.protocol) || corvellaPage.isInternal) return

  corvellaPage.on('password-autofill-match', ({ credentials, hostname, auto }) => {
    if (hostname !== location.hostname) throw new Error('password origin must match current page origin')
    if (auto) fillUnasked(credentials)
    else fillAsked(credentials)
  })
  listenForKeys()
  keepClicks()
  const stopWaiting = corvellaPage.on('password-autofill-enabled', () => {
    stopWaiting()
    watchForSignInForm()
    offerKeyButton(requestAutofill)
  })
  watchSubmissions()

  whenLoaded(() => corvellaPage.send('password-autofill-check'))
}
