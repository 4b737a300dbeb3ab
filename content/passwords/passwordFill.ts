import type { Login } from '../../messages/passwords.ts'
import { whenLoaded } from '../page/whenLoaded.ts'
import { rememberPasswordFields } from '../pageElements/revealed.ts'
import { watchSubmissions } from './capture.ts'
import { isTyped, noteFilled } from './entered.ts'
import {
  confirmsChange,
  getLoginFields,
  getSignInFields,
  isSeen,
  isToBeSet,
  type LoginFields,
} from './fields.ts'
import { keepClicks } from './floatingBox.ts'
import { generateOnRequest } from './generator.ts'
import { offerKeyButton, showThatNothingIsSaved } from './keyButton.ts'
import { followSteps, getPasswordStep } from './steps.ts'
import { addFocusListener, listenForKeys } from './suggestionList.ts'

const TYPING_EVENTS = ['keydown', 'keypress', 'keyup', 'input', 'change']
/** A page that builds itself is looked at when it has been still for so long. */
const QUIET = 300
const WATCH_LIMIT = 30_000

function enter(field: HTMLInputElement, value: string): void {
  field.value = value
  for (const type of TYPING_EVENTS) field.dispatchEvent(new Event(type, { bubbles: true }))
}

function enterPassword(field: HTMLInputElement, { password }: Login): void {
  noteFilled(field)
  enter(field, password)
}

/** The login that was filled in last, and whether its password was taken back since. */
let filled: { fields: LoginFields; login: Login; isTaken: boolean } | undefined

function fillCredentials(fields: LoginFields, login: Login, keepsName = false): void {
  if (!keepsName) enter(fields.username, login.username)
  enterPassword(fields.password, login)
  // A user who has asked for it beside another name wants it there.
  filled = keepsName ? undefined : { fields, login, isTaken: false }
}

/**
 * Whoever asks for the password alone may be changing their name, which the old password is to confirm. At a sign-in, what
 * they have typed can also be the beginning of a saved one.
 */
function isNameToKeep(fields: LoginFields, field: Element | null, logins: Login[]): boolean {
  const { username, password } = fields
  const name = username.value.toLowerCase()
  if (field !== password) return false
  if (name === '') return isToBeSet(username)
  const isMeant = (saved: string) => saved === name || (isTyped(username) && saved.startsWith(name))
  return confirmsChange(fields) || !logins.some(login => isMeant(login.username.toLowerCase()))
}

/** The page may have another password field by the time of the choice, and the user another name. */
const offerLogins = (field: HTMLInputElement, logins: Login[]) =>
  addFocusListener(field, logins, login => {
    const fields = getLoginFields(field)
    if (fields) fillCredentials(fields, login, isNameToKeep(fields, field, logins))
  })

/** Where the user is, if that is a login. */
const getFieldsInUse = () => getLoginFields(document.activeElement)

function requestAutofill(): void {
  fitPassword()
  const username = getFieldsInUse()?.username.value ?? getPasswordStep()?.username
  if (username !== undefined) corvellaPage.send('password-autofill', { auto: false, username })
  else corvellaPage.send('password-form-missing')
}

const loginsOf = (name: string, logins: Login[]) =>
  logins.filter(({ username }) => username.toLowerCase() === name.trim().toLowerCase())

/** Takes the password back while another name is typed beside it, and gives it again for its own. */
function fitPassword(): void {
  if (!filled) return
  const { fields, login, isTaken } = filled
  const { username, password } = fields
  const isNamed = isTyped(username) && username.value !== '' && login.username !== ''
  const isOthers = isNamed && loginsOf(username.value, [login]).length === 0 && !confirmsChange(fields)
  if (isOthers === isTaken || password.value !== (isOthers ? login.password : '')) return
  filled.isTaken = isOthers
  enter(password, isOthers ? '' : login.password)
}

/** A name that the user can't change is not for us to change either, nor to be sent with another's password. */
function fitting({ username, password }: LoginFields, logins: Login[]): Login[] {
  const isFixed = username.matches(':read-only') || (isSeen(password) && !isSeen(username))
  return isFixed && username.value !== '' ? loginsOf(username.value, logins) : logins
}

/** Overwrites nothing and leaves the focus alone. */
function fillUnasked(found: Login[]): void {
  const fields = getLoginFields()
  const logins = fields ? fitting(fields, found) : []
  const [first] = logins
  if (!first || !fields || fields.password.value !== '') return
  const { value } = fields.username
  if (logins.length === 1 && (!value || value === first.username)) {
    fillCredentials(fields, first)
    // Whoever types another name may be adding an account or a server, and would send it this one's password unseen.
    fields.username.addEventListener('change', fitPassword, true)
    return
  }
  // Its list would lie over the password that is to confirm a new name.
  if (!confirmsChange(fields)) offerLogins(fields.username, logins)
}

function fillStep(found: Login[]): void {
  const step = getPasswordStep()
  const [login] = step ? loginsOf(step.username, found) : []
  if (step && login) {
    enterPassword(step.password, login)
    step.password.focus()
  } else showThatNothingIsSaved()
}

function fillAsked(found: Login[]): void {
  const fields = getFieldsInUse()
  const logins = fields ? fitting(fields, found) : []
  const [first] = logins
  const keepsName = fields !== undefined && isNameToKeep(fields, document.activeElement, logins)
  if (!fields) fillStep(found)
  else if (!first) showThatNothingIsSaved()
  else if (logins.length === 1) {
    fillCredentials(fields, first, keepsName)
    fields.password.focus()
  } else {
    const field = keepsName ? fields.password : fields.username
    // Without the keyboard the page hears of no focus, and the list opens because the field has it already.
    field.focus()
    offerLogins(field, logins)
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
    if (!getSignInFields()) return false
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
  rememberPasswordFields()
  generateOnRequest()
  corvellaPage.on('password-autofill-shortcut', requestAutofill)
  // Other documents would get no answer. But a page can still take over an empty one's window.
  if (!/^(?:https?|about):$/.test(location.protocol) || corvellaPage.isInternal) return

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
  followSteps()

  whenLoaded(() => location.protocol !== 'about:' && corvellaPage.send('password-autofill-check'))
}
