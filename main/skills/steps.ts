import { isWebAddress } from '../../ext/addresses.ts'
import { isRecord } from '../../messages/define.ts'
import {
  type Peers,
  type SkillStep,
  type SkillValues,
  type StepTarget,
  TARGET_FIELDS,
  type TypeStep,
} from '../../messages/skills.ts'

export const STEP_LIMIT = 200
export const TYPED_LENGTH = 5000
const CLICK_LIMIT = 50

/** A longer text is recorded only in part. */
export const isCut = (typed: string): boolean => typed.length === TYPED_LENGTH

function today(): Record<string, string> {
  const now = new Date()
  const [mm, dd] = [now.getMonth() + 1, now.getDate()].map(part => String(part).padStart(2, '0'))
  return { yyyy: String(now.getFullYear()), mm: mm!, dd: dd! }
}

/** "/day/2026-12-30" is the page of today: the next replay opens that of its own day. */
export function withoutToday(url: string): string {
  const { yyyy, mm, dd } = today()
  // Of a span of days only one would move, and an article of today stays where it is.
  const isOneOfTwo = (url.match(/\d{4}([-/]?)\d\d\1\d\d(?!\d)/g) ?? []).length > 1
  const end = new RegExp(`(?<!\\d)${yyyy}([-/]?)${mm}\\1(?:${dd})(?=/?(?:[?&#]|$))`)
  return isOneOfTwo ? url : url.replace(end, '{yyyy}$1{mm}$1{dd}')
}

export const withToday = (url: string): string =>
  url.replace(/\{(yyyy|mm|dd)\}/g, (_all, part) => today()[part]!)

export const textOf = (value: unknown, length: number): string => String(value ?? '').slice(0, length)

function cleanTarget(sent: unknown): StepTarget | null {
  if (!isRecord(sent)) return null
  const target: Partial<StepTarget> = {}
  for (const field of TARGET_FIELDS) {
    const value = sent[field]
    if (typeof value === 'string' && value !== '') target[field] = textOf(value, 300)
  }
  return target.tag ? (target as StepTarget) : null
}

const cleanTargets = (sent: unknown): StepTarget[] =>
  Array.isArray(sent) ? sent.flatMap(each => cleanTarget(each) ?? []) : []

const cleanAbout = (sent: readonly unknown[]): string[][] =>
  sent
    .slice(0, 5)
    .map(lines => (Array.isArray(lines) ? lines.slice(0, 500).map(line => textOf(line, 100)) : []))

const cleanPeers = ({ list, names, ...marks }: Record<string, unknown>): Peers => ({
  list: textOf(list, 300),
  names: Array.isArray(names) ? names.map(each => textOf(each, 100)) : [],
  isMarked: marks.isMarked === true,
  isOnly: marks.isOnly === true,
  isFruitless: marks.isFruitless === true,
})

/** Rebuilds what a page or a window sent. With a name to ask for, a typed text is dropped. */
export function cleanStep(sent: unknown, askFor?: unknown): SkillStep | undefined {
  if (!isRecord(sent)) return undefined
  const step = cleanAction(sent, askFor)
  if (step && Array.isArray(sent.leaves)) step.leaves = sent.leaves.map(each => textOf(each, 200))
  if (step && typeof sent.endsAs === 'string') step.endsAs = textOf(sent.endsAs, 200)
  if (step && sent.pastBanner) step.pastBanner = true
  if (step && sent.takesText) step.takesText = true
  if (step && sent.keepsLogin) step.keepsLogin = true
  if (step && Array.isArray(sent.says)) step.says = sent.says.map(each => textOf(each, 200))
  if (step && isRecord(sent.peers)) step.peers = cleanPeers(sent.peers)
  if (step && Array.isArray(sent.about)) step.about = cleanAbout(sent.about)
  if (step && typeof sent.news === 'number') step.news = sent.news
  if (step && Array.isArray(sent.filled)) step.filled = sent.filled.map(cleanTargets)
  const { declines } = sent
  if (step && declines)
    step.declines = Array.isArray(declines) ? declines.map(each => textOf(each, TYPED_LENGTH)) : true
  return step
}

function cleanAction(sent: Record<string, unknown>, askFor: unknown): SkillStep | undefined {
  const { t, url, value, adds, over, formats } = sent
  // Cut off, it would name another page.
  if (t === 'navigate') return isWebAddress(url) ? { t, url } : undefined
  const under = textOf(sent.under, 300)
  const button = textOf(sent.button, 100)
  if (t === 'key')
    return { t, key: 'Enter', ...(under && { under }), ...(SIGN_IN.test(button) && { button }) }
  if (t === 'login') return { t }
  const el = cleanTarget(sent.el)
  if (!el) return undefined
  if (t === 'click' && sent.inComponent) return { t, el, inComponent: true }
  if (t === 'click' && typeof sent.on === 'boolean') return { t, el, on: sent.on }
  const clicks = Math.min(Number(sent.clicks) || 1, CLICK_LIMIT)
  if (t === 'click') return { t, el, ...(clicks > 1 && { clicks }) }
  if (t === 'select') return { t, el, value: textOf(value, 300) }
  if (t !== 'type') return undefined
  const form = typeof sent.besidePassword === 'boolean' && { besidePassword: sent.besidePassword }
  if (sent.sensitive) return { t, el, sensitive: true, param: textOf(sent.param || 'Code', 60), ...form }
  const param = typeof askFor === 'string' ? textOf(askFor.trim(), 60) : ''
  const typed = param ? { param } : { value: textOf(value, TYPED_LENGTH) }
  // Who is asked for the text gives the whole of it, but not of what others have written there.
  const isOver = typeof over === 'string' && (over === '' || !param)
  return {
    ...{ t, el, ...typed, ...form },
    ...((adds === 'before' || adds === 'after') && { adds }),
    ...(isOver && { over: textOf(over, TYPED_LENGTH) }),
    // A text that is given at each run is written as it is.
    ...(Array.isArray(formats) && !param && { formats: formats.map(each => textOf(each, 20)) }),
    ...(sent.keepsFocus === true && { keepsFocus: true }),
  }
}

/** What a page says of an element can hold what was typed before it: "Order A-1001". */
const SAID = [
  'title',
  'aria',
  'text',
  'label',
  'row',
  'own',
  'headings',
  'heading',
  'twin',
  'group',
  'spot',
  'chosenFor',
] as const
/** A step with all that its page says changed. */
export function withTexts(step: SkillStep, change: (text: string) => string): SkillStep {
  const { declines, filled } = step
  const changeTarget = (target: StepTarget) => {
    const el = { ...target }
    for (const field of SAID) if (typeof el[field] === 'string') el[field] = change(el[field])
    return el
  }
  const changed = {
    ...step,
    ...(Array.isArray(declines) && { declines: declines.map(change) }),
    ...(filled && { filled: filled.map(group => group.map(changeTarget)) }),
  }
  return 'el' in changed ? { ...changed, el: changeTarget(changed.el) } : changed
}

/**
 * A word with a digit differs from day to day, or is a code that is kept nowhere, and may be left out already. "{Line 2}" is
 * the name of a value.
 */
export const withoutCodes = (text: string) =>
  text
    .replace(/(\{[^{}]+\})|…|[\w.,:/-]*\d[\w.,:/-]*/g, '$1')
    .replace(/\s+/g, ' ')
    .trim()

/** Each question comes first without a no. */
export function noteAnswer(step: SkillStep, question: string, isDeclined: boolean): void {
  const before = Array.isArray(step.declines) ? step.declines : []
  const others = before.filter(each => each !== question)
  const declines = isDeclined ? [...others, question] : others
  if (declines.length > 0) step.declines = declines
  else delete step.declines
}

/** Whether a replay goes on after the user's no to what the page's script asks. */
export function mayDecline({ t, declines }: SkillStep, question: string): boolean {
  // What a page asks as it loads is no part of the task.
  if (t === 'navigate' || declines === true) return true
  return declines?.some(each => withoutCodes(each) === withoutCodes(question)) ?? false
}

/**
 * The lines of a value as "{Text:2}". A page can show each in a place of its own, and without its marks: "Plan" for
 * "# Plan".
 */
export const linesOfValue = ([name, value]: [name: string, value: string]): [string, string][] =>
  value
    .split('\n')
    .map((line, index): [string, string] => [
      `${name}:${index + 1}`,
      line.replace(/^(?:[\s#>*+-]|\d+[.)]\s)+/, '').trim(),
    ])
    .filter(([, line]) => line !== '')

/** A step as it is in a run with these values. */
export function withValues(step: SkillStep, given: SkillValues): SkillStep {
  const values = { ...Object.fromEntries(Object.entries(given).flatMap(linesOfValue)), ...given }
  const fillIn = (text: string) =>
    text.replace(/\{([^{}]+)\}/g, (all, name) => (Object.hasOwn(values, name) ? values[name]! : all))
  const filled = withTexts(step, fillIn)
  // Only older skills have such names there.
  if (filled.t !== 'type' || filled.value === undefined) return filled
  return { ...filled, value: fillIn(filled.value) }
}

/** What the user would call the value of a field. */
export const fieldName = ({ label, aria, ph, name }: StepTarget): string => label ?? aria ?? ph ?? name ?? ''

/** The name of the value that a step asks for at every run. */
export const askedName = (step: SkillStep): string | undefined =>
  step.t === 'type' ? step.param || (step.sensitive && 'Code') : undefined

/** The last text that a task writes. A code is read from no page. */
export const lastText = (steps: readonly SkillStep[]): TypeStep | undefined =>
  steps.findLast(step => step.t === 'type' && !step.sensitive) as TypeStep | undefined

const fillsIn = (step: SkillStep | undefined) => step?.t === 'type' || step?.t === 'login'

/** A page can judge several texts only after the last: a second password makes the first one right. */
export const goesOnFilling = (step: SkillStep | undefined, next: SkillStep | undefined): boolean =>
  fillsIn(step) && fillsIn(next)

export const askedNames = (steps: readonly SkillStep[]): string[] => [
  ...new Set(steps.flatMap(step => askedName(step) || [])),
]

/**
 * Of several fields with one path, only their rows and names tell which it is. A field's text changes with what is typed, and
 * so can the sum beside it.
 */
export const isSameField = (one: StepTarget, other: StepTarget) =>
  TARGET_FIELDS.every(field => field === 'text' || field === 'own' || one[field] === other[field])

const SIGN_IN =
  /^(?:(?:log|sign) ?in|anmelden|einloggen|se connecter|connexion|iniciar sesión|accedi|entrar|inloggen|zaloguj(?: się)?)$/i

const SIGN_OUT =
  /(?:log|sign)[ -]?(?:out|off)|abmelden|ausloggen|déconn|cerrar sesión|disconnetti|\besci\b|\bsair\b|uitloggen|afmelden|wyloguj/i

/** Whether a site that asks for a login after this step does what the user wanted. */
export const leadsToSignIn = (step: SkillStep): boolean =>
  'el' in step && [SIGN_IN, SIGN_OUT].some(words => words.test(fieldName(step.el) || (step.el.text ?? '')))

/** A letter for what a step can be in a sign-in. */
function partOf(step: SkillStep): string {
  if (step.t === 'key') return step.button ? 's' : 'k'
  if (step.t !== 'click') return { type: 'n', login: 'l' }[step.t as string] ?? '-'
  if (SIGN_IN.test(step.el.text ?? '')) return 's'
  return step.on === undefined ? '-' : 'b'
}

/**
 * The way to the form, a name, a box such as "Stay signed in", the login, and what sends it. Without the words "Sign in"
 * it may as well be a payment that asks for the password.
 */
const SIGN_IN_PARTS = /^(?:sn?b?lb?[sk]|n?b?lb?s)/

/**
 * Whether a step sends the login that was filled in before it, and leaves no form for one. In the middle of a task only its
 * words tell: a button beside a password can also show it.
 */
export function sendsLogin(steps: readonly SkillStep[], index: number): boolean {
  const parts = steps
    .slice(0, index + 1)
    .map(partOf)
    .join('')
  const isLast = index === steps.length - 1
  if (!isLast) return steps[index + 1]!.t !== 'login' && /l[bn]*s$/.test(parts)
  return !steps[index]!.keepsLogin && /l[bn]*[sk-]$/.test(parts)
}

/**
 * The step after the sign-in with which the skill begins, and that with `index`. A skill that is there to sign in under a
 * typed name has more to do where somebody else may be signed in.
 */
function afterSignIn(steps: readonly SkillStep[], index: number): number | undefined {
  const isBegin = steps
    .slice(0, index)
    .every((step, at) => step.t === 'navigate' || steps[at + 1]?.pastBanner)
  const found = isBegin && SIGN_IN_PARTS.exec(steps.slice(index).map(partOf).join(''))
  const next = found && index + found[0].length
  return next && !(next === steps.length && found[0].includes('n')) ? next : undefined
}

/** Where a replay can go on when a step finds nothing to do: no banner has come, or the user is signed in. Also at its end. */
export function laterSteps(steps: readonly SkillStep[], index: number): number[] {
  const next = steps[index + 1]?.pastBanner ? index + 1 : afterSignIn(steps, index)
  return next === undefined ? [] : [next, ...laterSteps(steps, next)]
}

/** Whether a step leaves nothing of the one before, such as the last choice in a list that arrow keys go through. */
const isReplaced = (last: SkillStep | undefined, step: SkillStep) =>
  (step.t === 'type' || step.t === 'select') &&
  last?.t === step.t &&
  isSameField(step.el, last.el) &&
  // What is added to a text, or changes what the page has made of it, needs it.
  ('adds' in last || !('adds' in step || ('over' in step && step.over !== (last as TypeStep).over)))

/** Adds a step to a recording. False when the step is dropped. */
export function addStep(steps: SkillStep[], step: SkillStep): boolean {
  const last = steps.at(-1)
  if (steps.length >= STEP_LIMIT || (step.t === 'login' && last?.t === 'login')) return false
  // The first of the quick clicks is a step already.
  if (step.t === 'click' && step.clicks && last?.t === 'click') {
    last.clicks = step.clicks
    return false
  }
  if (isReplaced(last, step)) steps.pop()
  steps.push(step)
  return true
}
