import { withoutCount } from '../../ext/passingTexts.ts'
import { SKILL_PAGE_SCRIPT, type SkillPageScript, type StepTarget } from '../../messages/skills.ts'
import { SECRET_MARK } from '../../messages/tabs/passwordFields.ts'
import { bringIntoView, chooseOptions, takesInsertedText, takesText, typeInto } from '../agent/controls.ts'
import {
  corvDescribe,
  formatsIn,
  heldText,
  isVisible,
  linkAddress,
  ownText,
  renderedText,
  withoutTimes,
} from '../pageElements/describe.ts'
import { replayedTexts } from '../pageElements/surroundings.ts'
import { getLoginFields, getOnlyPassword, getSignInFields } from '../passwords/fields.ts'
import { controlOf, isFilled, isOpened, isTurnedOn } from './boxes.ts'
import {
  type DialogsAtClick,
  dialogsAt,
  leftDialogs,
  readNewAlerts,
  readNewDialogs,
  shownNotices,
} from './dialogs.ts'
import { isReplaced, peersOf, textsAbout } from './hits.ts'
import { fieldDrawnBy, rowsBeside } from './lists.ts'
import { findTarget } from './locate.ts'
import { groupOf } from './rows.ts'
import { isBesidePassword } from './secrets.ts'

/** A service can be called "auth". */
const SIGN_IN_PLACE = /^(?:log-?in|sign-?in|sso|session-expired)$/i
const SIGN_IN_WORDS =
  /^(?:(?:log|sign) ?in|continue with|anmelden|einloggen|se connecter|iniciar|accedi|entrar|inloggen)/i

const MARK = 'data-corv-skill-target'

const marked = () => document.querySelector<HTMLElement>(`[${MARK}]`)

/** The engine announces the same change when the field is left or sent, and a page may act on each. */
function announceChangeOnce(field: HTMLInputElement | HTMLTextAreaElement): void {
  const { value } = field
  field.dispatchEvent(new Event('change', { bubbles: true }))
  const dropRepeat = (event: Event) => {
    if (event.target !== field || !event.isTrusted) return
    removeEventListener('change', dropRepeat, true)
    if (field.value === value) event.stopImmediatePropagation()
  }
  addEventListener('change', dropRepeat, true)
}

/** A banner or a dialog over the page would take the click. */
function isCovered(element: Element, { x, y }: { x: number; y: number }): boolean {
  const hit = document.elementFromPoint(x, y)
  // What is drawn for a list's field takes the click for it.
  const isOfField = hit && fieldDrawnBy(hit) === element
  return !hit || !(isOfField || element.contains(hit) || controlOf(hit) === controlOf(element))
}

function findOption(select: HTMLSelectElement, recorded: string): HTMLOptionElement | undefined {
  const wanted = recorded.toLowerCase()
  const options = [...select.options]
  const alike = options.filter(({ text }) => withoutCount(text.toLowerCase()) === withoutCount(wanted))
  // The text is what was recorded; another option may have it as its value.
  return (
    options.find(({ text }) => text.trim().toLowerCase() === wanted) ??
    options.find(({ value }) => value.toLowerCase() === wanted) ??
    (alike.length === 1 ? alike[0] : undefined)
  )
}

/** Since the last click that was more than one into a field. */
interface LastClick {
  /** The first field that has kept its form from being sent. Enter, too, clicks the form's button. */
  refusing?: Element | undefined
  /** Those that the page had marked as wrong before. */
  wrong: readonly Element[]
  /** Those of them that have got another text since then. Many a page looks at it only when the form is sent. */
  corrected: Element[]
  /** The fields that have got a text since then. */
  typed: Element[]
  /** Where the replay was given no text. */
  blank: WeakSet<Element>
  /** The last of them, once the focus was taken from it. Some pages put it back where something is wrong. */
  left?: Element | undefined
  /** The rows that were beside the last of them before it got its text. */
  rows: readonly Element[]
  dialogs: DialogsAtClick
}

/** By the page. What a form lacks is known only once it is sent. */
const isWrong = (field: Element) =>
  field.matches('[aria-invalid="true"]') ||
  (field as Partial<HTMLInputElement>).validity?.customError === true
const wrongFields = () =>
  [...document.querySelectorAll('[aria-invalid="true"], :invalid:not(form, fieldset)')].filter(
    field => isVisible(field) && isWrong(field),
  )

function followClicks(): LastClick {
  const last: LastClick = {
    wrong: [],
    corrected: [],
    typed: [],
    blank: new WeakSet(),
    rows: [],
    dialogs: { others: [], alerts: [] },
  }
  let isOn = false
  const listen = (type: string, listener: (event: Event) => void) => addEventListener(type, listener, true)
  listen('click', ({ target, isTrusted }) => {
    if (target instanceof HTMLElement && takesText(target)) return
    last.refusing = undefined
    const isButton = target instanceof Element && target.closest('button, [type="submit"]') !== null
    last.wrong = wrongFields().filter(field => !(isButton && last.corrected.includes(field)))
    last.corrected = []
    last.typed = []
    if (isTrusted && target instanceof Element) last.dialogs = dialogsAt(target)
    isOn = true
    setTimeout(() => {
      isOn = false
    })
  })
  // What a page checks afterwards is its new, empty form.
  listen('submit', () => {
    isOn = false
  })
  listen('invalid', ({ target }) => {
    if (isOn && target instanceof Element) last.refusing ??= target
  })
  return last
}

/** A recording brings this script anew with each call, into the same world. */
const world = globalThis as { corvellaLastClick?: LastClick; corvellaLastText?: string }
/** A page that is only recorded needs none of this, which takes its time at each click. */
const getLastClick = () => (world.corvellaLastClick ??= followClicks())

/** What lay over the page at the last click, and what the page before told. */
const withEarlier = (texts: readonly string[]): DialogsAtClick => {
  const { own, others, alerts } = getLastClick().dialogs
  return { own, others: [...others, ...texts.map(text => ({ text }))], alerts: [...alerts, ...texts] }
}

/** Not part of the script that every page gets: a replay brings it along, into the agent's world. */
const script: SkillPageScript = {
  locate(target) {
    getLastClick()
    const element = findTarget(target)
    // A click on it would do nothing, and count as done.
    if (!element || controlOf(element).matches(':disabled, [aria-disabled="true"]')) return null
    for (const other of document.querySelectorAll(`[${MARK}]`)) other.removeAttribute(MARK)
    element.setAttribute(MARK, '1')
    const middle = bringIntoView(element)
    const isOn = isTurnedOn(element) ?? isOpened(element)
    const besidePassword = isBesidePassword(element)
    return middle && { ...middle, isCovered: isCovered(element, middle), isOn, besidePassword }
  },

  locateHidden(target) {
    let around = findTarget(target, each => !isVisible(each))
    while (around && !isVisible(around)) around = around.parentElement ?? undefined
    return around && around !== document.body ? bringIntoView(around) : null
  },

  peers(target) {
    const element = marked()
    return element && !isReplaced(element, target) ? peersOf(element, target) : null
  },

  about(isWhole) {
    const element = marked()
    return element ? textsAbout(element, isWhole) : []
  },

  leadsTo(address) {
    const element = marked()
    return element !== null && linkAddress(element) === address
  },

  heldText() {
    const element = marked()
    const held = element ? heldText(element) : ''
    return element && replayedTexts.get(element) === held ? null : held
  },

  textIn(target) {
    const field = findTarget(target)
    return field instanceof HTMLElement ? heldText(field) : ''
  },

  holds(text) {
    const element = marked()
    const held = element && heldText(element)
    return held === text || (held !== '' && Number(held) === Number(text))
  },

  isUnder(titles) {
    const element = marked()
    const now = element ? groupOf(element, 'thing') : ''
    // Of a greeting only the name stays.
    return (titles.match(/\p{Lu}\p{L}+/gu) ?? []).every(word => now.includes(word))
  },

  isFormatted() {
    const element = marked()
    const isFormatted = element && (formatsIn(element).length > 0 || element.querySelector('span[style]'))
    return Boolean(isFormatted) && heldText(element!) !== ''
  },

  type(text, isSecret, adds) {
    const element = marked()
    if (!element) return 'gone'
    // Editors of Draft.js would lose all but the last line.
    const isLost = adds === 'after' && text.includes('\n') && element.querySelector('[data-contents]')
    if (isLost) return 'refused'
    if (isSecret) element.setAttribute(SECRET_MARK, '')
    const last = getLastClick()
    const wasWrong = isWrong(element)
    last.rows = rowsBeside(element)
    const fault = typeInto(element, text, adds)
    if (wasWrong && isWrong(element)) last.corrected.push(element)
    last.refusing = undefined
    last.left = undefined
    last.typed.push(element)
    replayedTexts.set(element, heldText(element))
    if (text === '') last.blank.add(element)
    else last.blank.delete(element)
    if (!fault && takesInsertedText(element)) announceChangeOnce(element)
    return fault
  },

  has: target => findTarget(target) !== undefined,

  hasSuggestions() {
    const element = marked()
    const { rows } = getLastClick()
    const isNew = (row: Element) => row.matches('[role="option"]') || !rows.includes(row)
    return element !== null && rowsBeside(element).some(isNew)
  },

  namesLogin() {
    const element = marked()
    const { username, password } = getLoginFields(element) ?? {}
    return username === element && password?.hasAttribute(SECRET_MARK) === true
  },

  leaveField(target) {
    const field = document.activeElement
    const next = target && findTarget(target)
    // A list that the field filters goes with the focus.
    if (!(field instanceof HTMLElement && marked()?.contains(field)) || next?.closest('[role="option"]'))
      return
    // What is edited in its place closes when the focus goes anywhere but to its own buttons.
    getLastClick().left = marked()!
    if (next instanceof HTMLElement) next.focus({ preventScroll: true })
    if (document.activeElement === field) field.blur()
  },

  choose(recorded) {
    const select = marked()
    if (!(select instanceof HTMLSelectElement)) return false
    const texts = select.multiple ? recorded.split('\n').filter(Boolean) : [recorded]
    const chosen = texts.map(text => findOption(select, text))
    if (!chosen.every(option => option !== undefined)) return false
    getLastClick().dialogs = dialogsAt(select)
    // Only what has the focus can be left.
    select.focus({ preventScroll: true })
    chooseOptions(select, chosen)
    return true
  },

  emptyFields(filled) {
    const { blank } = getLastClick()
    const isEmpty = (target: StepTarget) => {
      const field = findTarget(target, () => true) as HTMLInputElement | undefined
      // Some lists draw their hidden field only once something is chosen. A number is another each time.
      if (!field) return target.type === 'hidden' && /^\D+$/.test(target.name ?? '')
      return !isFilled(field) && !blank.has(field)
    }
    // Another choice than at the recording may leave some of them empty.
    return filled.filter(group => group.every(isEmpty)).flatMap(([first]) => first ?? [])
  },

  hasChanged() {
    const before = world.corvellaLastText
    world.corvellaLastText = withoutTimes(renderedText(document.body))
    return world.corvellaLastText !== before
  },

  toldBeside(target) {
    const element = target ? findTarget(target) : document.activeElement
    const { others, alerts } = dialogsAt(element ?? document.body)
    return [...others.map(({ text }) => text), ...alerts]
  },

  readDialogs: earlier => readNewDialogs(withEarlier(earlier)),

  readAlerts: (earlier, mayRepeat) => readNewAlerts(withEarlier(earlier), mayRepeat),

  leftDialogs,

  shownAlerts: () => readNewAlerts({ others: [], alerts: [] }),

  shownNotices,

  hasLoginForm: () => (getLoginFields() ?? getOnlyPassword()) !== undefined,

  showsSignIn() {
    const { password } = getSignInFields() ?? {}
    return password !== undefined && isVisible(password)
  },

  asksForLogin() {
    if (script.showsSignIn()) return true
    const parts = [location.host.split('.')[0], location.pathname.split('/').findLast(Boolean)]
    const ways = document.querySelectorAll('button, a, input:is([type="email"], [autocomplete~="username"])')
    const isWay = (each: Element) => each instanceof HTMLInputElement || SIGN_IN_WORDS.test(ownText(each))
    return (
      parts.some(part => SIGN_IN_PLACE.test(part ?? '')) &&
      [...ways].some(each => isWay(each) && isVisible(each))
    )
  },

  refusingField(toFill) {
    const { refusing, wrong, corrected, typed, left } = getLastClick()
    // Of a form that is not yet full, the page may mark the rest. Where the focus is, a suggestion may be still to come.
    const isRefused = (field: Element) =>
      typed.length > 0
        ? typed.includes(field) &&
          !corrected.includes(field) &&
          (field !== document.activeElement || field === left)
        : !wrong.includes(field)
    const refused = wrongFields().filter(isRefused)
    const awaited = refused.length > 0 ? toFill.map(target => findTarget(target)) : []
    const field = refusing ?? refused.find(each => !awaited.includes(each))
    return field ? corvDescribe(field) : null
  },

  errorSince(time) {
    const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
    return load && load.responseStatus >= 400 && performance.timeOrigin > time ? load.responseStatus : null
  },
}
Object.assign(globalThis, { [SKILL_PAGE_SCRIPT]: script })
