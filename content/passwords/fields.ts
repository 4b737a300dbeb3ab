import { wasPassword } from '../pageElements/revealed.ts'
import { isGenerated } from './generated.ts'
import { textOf } from './passwordText.ts'

/** The fields of a login are searched at every use: pages rebuild their forms. */

export interface LoginFields {
  username: HTMLInputElement
  password: HTMLInputElement
}

/** With null for what stands in none. */
export type Forms = Map<HTMLFormElement | null, HTMLInputElement[]>

const SHOWN_ATTRIBUTES = ['placeholder', 'aria-label']
const NAMING_ATTRIBUTES = ['name', 'formcontrolname', 'id', ...SHOWN_ATTRIBUTES]
const USERNAME_WORDS = /user|name|mail|login|auth|identifier|account|acct/
const PHONE_WORDS = /phone|mobil|(?<![a-z])(?:tel|cell)/
/** From the surest to those that also ask for a person's name. "user_name" may be the name of a user's record. */
const SURE_WORDS = [/(user ?name|user ?id|user|login)\W*$/, /mail/, /user|login|auth|identifier|account|acct/]
/** A card's code and one that was sent to the user are hidden like a password, but open no account. */
const CODE_WORDS =
  /cv[vcn]|(?:security|card|verification|authentication|digit).?code|verification.?number|one.?time|(?<![a-z])(?:csc|t?otp)(?![a-z])/

/** Also in the other languages that many sites are written in. */
const PASSWORD_WORDS = /pass|pw|mdp|kennwort|senha|contrase|clave|wachtwoord/
/** Not news, renewals, cookies, an innovation, nor a password for Nova or for the account that is "gewählt". */
const NEW_WORDS =
  /new(?!s|al)|neu|nieuw|nouveau|nuev|nuov|(?<!in|for )nov[ao]|choose|wähl(?!t)|(?<!coo)kies|choisi|elige|elija|scegli|escolh/
const AGAIN_WORDS =
  /confirm|conferm|re.?type|re.?enter|repeat|rep[ei]t|répét|ripet|again|verif|once more|wiederhol|best(?:ä|ae)tig|erneut|ressaisi|herhaal|bevestig|opnieuw/

const checkAttributes = (input: Element, words: RegExp, attributes = NAMING_ATTRIBUTES): boolean =>
  attributes.some(attribute => words.test(input.getAttribute(attribute)?.toLowerCase() ?? ''))

/** In what the user reads there. */
const isLabelled = (input: HTMLInputElement, words: RegExp): boolean =>
  checkAttributes(input, words, SHOWN_ATTRIBUTES) ||
  [...(input.labels ?? []), ...(input.ariaLabelledByElements ?? [])].some(label =>
    words.test(label.textContent.trim().toLowerCase()),
  )

/** Many a library gives its fields no name that means anything, but a label. */
const isCalled = (input: HTMLInputElement, words: RegExp): boolean =>
  checkAttributes(input, words) || isLabelled(input, words)

/** Sites write several words there, such as "username webauthn". */
export const isMarked = (input: Element, purpose: string): boolean =>
  input.matches(`[autocomplete~="${purpose}" i]`)
const isNewPassword = (input: Element) => isMarked(input, 'new-password')
/** Unless the site says otherwise: "Nova password" is a new one in Portuguese, but may be that for Nova. */
const isCalledNew = (input: HTMLInputElement) =>
  !isMarked(input, 'current-password') && isCalled(input, NEW_WORDS)
const isForCode = (input: Element) =>
  /one-time-code|(?:^|\s)cc-/i.test(input.getAttribute('autocomplete') ?? '') ||
  checkAttributes(input, CODE_WORDS)

/** What is also called a password may be entered as one. */
const isNamedPassword = (input: HTMLInputElement) =>
  input.matches('[autocomplete*="-password" i]') || isCalled(input, PASSWORD_WORDS)

/** Each digit of a code may have a field of its own. */
const isOnlyForCode = (input: HTMLInputElement) =>
  input.maxLength === 1 || (!isNamedPassword(input) && isCalled(input, CODE_WORDS))

/** Some sites call their password so. Where the user has given their name before, it is one that was sent to them. */
export const isCalledCode = (input: HTMLInputElement): boolean =>
  !isNamedPassword(input) && isCalled(input, /^code$/)

/** As a token, or the answer to a question: its field can be made like that of the password. */
export const isCalledOtherwise = (input: HTMLInputElement): boolean =>
  isLabelled(input, /./) && (!isLabelled(input, PASSWORD_WORDS) || isLabelled(input, /passcode/))

export const isPassword = (input: HTMLInputElement): boolean =>
  (input.type === 'password' || wasPassword(input)) && !isForCode(input) && !isOnlyForCode(input)

export const isUsername = (input: HTMLInputElement): boolean =>
  ['text', 'email', 'tel'].includes(input.type) &&
  (input.type === 'email' ||
    isMarked(input, 'username') ||
    isCalled(input, USERNAME_WORDS) ||
    (input.type === 'tel' && isCalled(input, PHONE_WORDS))) &&
  !checkAttributes(input, /confirm|filename|(?<!re)search/) &&
  !wasPassword(input) &&
  !isForCode(input)

function doubtOf(input: HTMLInputElement): number {
  if (isMarked(input, 'username')) return -1
  const rank = SURE_WORDS.findIndex(words => isCalled(input, words))
  return rank < 0 ? SURE_WORDS.length : rank
}

/** Not one that may ask for a person's name. */
export const isSurelyUsername = (input: HTMLInputElement): boolean =>
  input.type === 'email' || doubtOf(input) < SURE_WORDS.length

/** All of them if it holds for none. */
export function prefer<T>(candidates: readonly T[], isBetter: (candidate: T) => boolean): readonly T[] {
  const better = candidates.filter(isBetter)
  return better.length > 0 ? better : candidates
}

/** Also those in the shadow trees of components. */
export const inputsIn = (part: ParentNode): HTMLInputElement[] =>
  [...part.querySelectorAll('*')].flatMap(element => {
    if (element instanceof HTMLInputElement) return element
    return element.shadowRoot ? inputsIn(element.shadowRoot) : []
  })

function hostOf(element: Element): Element | undefined {
  const root = element.getRootNode()
  return root instanceof ShadowRoot ? root.host : undefined
}

/** A component's field belongs to the form that the component stands in. */
export function formOf(element: Element): HTMLFormElement | null {
  const { form } = element as Partial<HTMLInputElement>
  if (form instanceof HTMLFormElement) return form
  const host = hostOf(element)
  return host ? (host.closest('form') ?? formOf(host)) : null
}

/** All inputs of the page as they are now. To be called once for an event: a large page takes its time. */
export function readForms(): Forms {
  const forms: Forms = new Map()
  for (const input of inputsIn(document)) {
    const form = formOf(input)
    const inputs = forms.get(form)
    if (inputs) inputs.push(input)
    else forms.set(form, [input])
  }
  return forms
}

/** Those of the same form, wherever they stand, or all that have none. */
export function inputsBeside(element: Element): HTMLInputElement[] {
  const form = formOf(element)
  // A form that is sent may have left the page.
  const root = (form ?? element).getRootNode({ composed: true }) as ParentNode & Node
  return inputsIn(root).filter(input => formOf(input) === form)
}

export function partsAround(element: Element): Element[] {
  const parts: Element[] = []
  for (let part = element.parentElement ?? hostOf(element); part; part = part.parentElement ?? hostOf(part))
    parts.push(part)
  return parts
}

/** Whether nothing of what stands in a part shows, as in a panel that is folded up. */
function isFolded(part: Element): boolean {
  const { width, height } = part.getBoundingClientRect()
  return Math.min(width, height) <= 1 && getComputedStyle(part).overflow !== 'visible'
}

/** Some pages have fields that only programs find, or a panel that is closed. */
export function isSeen(input: HTMLInputElement): boolean {
  if (!input.checkVisibility({ visibilityProperty: true, opacityProperty: true })) return false
  const { width, height, right, bottom } = input.getBoundingClientRect()
  const isInPage = Math.min(width, height) > 1 && right + scrollX > 0 && bottom + scrollY > 0
  return isInPage && !partsAround(input).some(isFolded)
}

/** A name that the page has put where nobody sees it is meant. An empty field there is not, beside a password that is seen. */
const isMeant = (username: HTMLInputElement) => username.value !== '' || isSeen(username)

/**
 * Finds the username of each password among the inputs of one form, or among all that have none. Some sites have one form
 * around the whole page, or none, so those nearest to the password come first.
 */
export function usernamesAmong(inputs: readonly HTMLInputElement[]) {
  const usernames = inputs
    .filter(isUsername)
    .map(input => ({ input, parts: partsAround(input), isMeant: isMeant(input) }))
  return (
    password: HTMLInputElement,
    isWanted: (input: HTMLInputElement) => boolean = () => true,
  ): HTMLInputElement | undefined => {
    const places = new Map(partsAround(password).map((part, distance) => [part, distance]))
    const wanted = usernames.filter(({ input }) => isWanted(input))
    const measured = (isSeen(password) ? prefer(wanted, each => each.isMeant) : wanted).map(
      ({ input, parts }) => ({
        input,
        distance: places.get(parts.find(part => places.has(part))!) ?? places.size,
      }),
    )
    const least = Math.min(...measured.map(({ distance }) => distance))
    const nearest = measured.filter(({ distance }) => distance === least).map(({ input }) => input)
    if (nearest.length < 2) return nearest[0]
    const index = inputs.indexOf(password)
    const isBefore = (input: HTMLInputElement) => inputs.indexOf(input) < index
    // Sign-ups ask for a person's names first.
    return [...nearest.filter(isBefore).toReversed(), ...nearest.filter(input => !isBefore(input))]
      .map(input => ({ input, doubt: doubtOf(input) }))
      .toSorted((a, b) => a.doubt - b.doubt)[0]?.input
  }
}

export const getUsernameField = (password: HTMLInputElement): HTMLInputElement | undefined =>
  usernamesAmong(inputsBeside(password))(password)

/** The second step of a sign-in may send the name of the first along, where nobody sees it. */
export function getNameSentWith(
  password: HTMLInputElement,
  beside: readonly HTMLInputElement[] = inputsBeside(password),
): string | undefined {
  const isName = (input: HTMLInputElement) =>
    input.type === 'hidden' &&
    (isMarked(input, 'username') || /^(?:\w+[[.])?(?:user[-_]?name|e?-?mail)\]?$/i.test(input.name))
  const names = formOf(password) ? beside.filter(isName) : []
  const [name, ...others] = new Set(names.map(({ value }) => value).filter(Boolean))
  return others.length === 0 ? name : undefined
}

const OLD_WORDS =
  /(?<![a-z])old|current|bisherig|aktuell|altes|huidig|actuel|ancien|actual|anterior|antig|attual|vecchi|atual/
const isCalledOld = (input: HTMLInputElement) =>
  isMarked(input, 'current-password') || isCalled(input, OLD_WORDS)
const isOld = (input: HTMLInputElement) => isCalledOld(input) || isCalled(input, /with your/)

/** Not of the account that gets a new password: whoever sets that of another may have to enter their own. */
const isApart = (input: HTMLInputElement) => isCalled(input, /(?<![a-z])(?:own(?!er)|pin(?![a-z]))/)

/** As "password2" comes after "password" or "password1". */
const isNumberedAfter = (first: HTMLInputElement, second: HTMLInputElement) =>
  ['name', 'id'].some(attribute => {
    const name = first.getAttribute(attribute)
    return name && second.getAttribute(attribute) === name.replace(/1?(\W*)$/, '2$1')
  })

/**
 * The field behind a password that asks for the same one again. Accounts, servers and networks may stand in one form too,
 * each with its own: in doubt there is none.
 */
export function getPasswordConfirmationField(primary: HTMLInputElement): HTMLInputElement | undefined {
  const inputs = inputsBeside(primary)
  const mayRepeat = (input: HTMLInputElement) =>
    isPassword(input) && !isOld(input) && isApart(input) === isApart(primary)
  const alike = inputs.filter(input => input === primary || mayRepeat(input))
  const next = alike[alike.indexOf(primary) + 1]
  if (!next || isCalled(next, AGAIN_WORDS)) return next
  const isPair = alike.length === 2 && (alike.every(isNewPassword) || isNumberedAfter(primary, next))
  if (!isPair) return undefined
  const usernameOf = usernamesAmong(inputs)
  return usernameOf(next) === usernameOf(primary) ? next : undefined
}

export function getNewPassword(passwords: readonly HTMLInputElement[]): HTMLInputElement | undefined {
  const isRepeated = (input: HTMLInputElement) =>
    passwords.some(other => other !== input && textOf(other) === textOf(input))
  return (
    passwords.find(isNewPassword) ??
    passwords.find(isRepeated) ??
    passwords.find(isCalledNew) ??
    passwords.find(isGenerated)
  )
}

/** Of the passwords that a form sends, the one that opens the account from then on. */
export function getLastingPassword(passwords: readonly HTMLInputElement[]): HTMLInputElement | undefined {
  return (
    getNewPassword(passwords) ??
    passwords.find(input => !isOld(input) && isNamedPassword(input)) ??
    passwords.find(input => !isOld(input)) ??
    passwords[0]
  )
}

/**
 * Whether it may be that of whoever sets the new one for another account: it is not called the old one, and the page
 * names an account or asks for it last.
 */
export const mayOnlyConfirm = (
  replaced: HTMLInputElement,
  password: HTMLInputElement,
  isNamed: boolean,
): boolean =>
  !isCalledOld(replaced) &&
  (isNamed || (password.compareDocumentPosition(replaced) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0)

/** What a new password takes the place of. Forms for a new PIN or another secret ask for the password too. */
export function getReplaced(
  password: HTMLInputElement,
  passwords: readonly HTMLInputElement[],
): HTMLInputElement | undefined {
  if (password !== getNewPassword(passwords) || !isNamedPassword(password)) return undefined
  const [replaced, ...others] = passwords.filter(
    other => textOf(other) !== textOf(password) && !isApart(other),
  )
  return others.every(other => textOf(other) === textOf(replaced!)) ? replaced : undefined
}

/** Where the page asks for nothing else that is secret, but perhaps for a new one. */
export function getOnlyPassword(): HTMLInputElement | undefined {
  const passwords = inputsIn(document).filter(input => isPassword(input) && isSeen(input))
  const [password, ...others] = prefer(passwords, isOld)
  return others.length === 0 ? password : undefined
}

export const isToBeSet = (input: HTMLInputElement): boolean => isNewPassword(input) || isCalledNew(input)
const isForNew = (input: HTMLInputElement) => isToBeSet(input) || isCalled(input, AGAIN_WORDS)

/** Not one for signing up or for changing a name or a password. */
function isForSigningIn({ username, password }: LoginFields): boolean {
  const others = inputsBeside(password).filter(input => input !== password && isPassword(input))
  const isNew = [username, password].some(isToBeSet) || others.some(isForNew)
  return !isNew && getPasswordConfirmationField(password) === undefined
}

/** Many a sign-in has a field named "current-password" too, but does not label it so. */
export const isToConfirm = (password: HTMLInputElement): boolean =>
  isLabelled(password, OLD_WORDS) || isLabelled(password, AGAIN_WORDS)

/** Whether the password confirms a change to the account. No sign-in asks for a new one for the same name. */
export function confirmsChange({ username, password }: LoginFields): boolean {
  if (isToConfirm(password)) return true
  const inputs = inputsBeside(password)
  const usernameOf = usernamesAmong(inputs)
  const isNewOne = (input: HTMLInputElement) => input !== password && isPassword(input) && isToBeSet(input)
  return inputs.some(input => isNewOne(input) && usernameOf(input) === username)
}

/**
 * Those that `beside` belongs to, or else those for signing in. What is seen comes first, forms before loose inputs, and
 * the old password before others and a new one last.
 */
export function getLoginFields(beside?: Element | null): LoginFields | undefined {
  const passwords = [...document.querySelectorAll('input')].filter(isPassword)
  if (passwords.length === 0) return undefined
  const usernamesOf = new Map([...readForms()].map(([form, inputs]) => [form, usernamesAmong(inputs)]))
  const rankOf = (input: HTMLInputElement) =>
    (isSeen(input) ? 0 : 8) + (input.form ? 0 : 4) + (isOld(input) ? 0 : 2) + (isForNew(input) ? 1 : 0)
  const ranked = passwords.map(password => ({ password, rank: rankOf(password) }))
  const logins = new Map<HTMLInputElement, LoginFields>()
  for (const { password } of ranked.toSorted((a, b) => a.rank - b.rank)) {
    const username = usernamesOf.get(formOf(password))?.(password)
    if (username && !logins.has(username)) logins.set(username, { username, password })
  }
  const all = [...logins.values()]
  return (
    all.find(({ username, password }) => beside === username || beside === password) ??
    all.find(isForSigningIn) ??
    all[0]
  )
}

/** What may be filled unasked. A page that asks for a new password anywhere is none to sign in at. */
export function getSignInFields(): LoginFields | undefined {
  const login = getLoginFields()
  const isSignIn =
    login && isForSigningIn(login) && !document.querySelector('[autocomplete~="new-password" i]')
  return isSignIn ? login : undefined
}
