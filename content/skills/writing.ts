import type { PageTexts, Peers, SkillStep, StepTarget, TypeStep } from '../../messages/skills.ts'
import { formatsIn, heldText } from '../pageElements/describe.ts'
import { isPasswordField, isSensitiveField } from '../pageElements/secretFields.ts'
import { noteText, peersOf, textOfPage, textsAbout } from './hits.ts'
import { describe, report, reportForAgent, reportWithin } from './report.ts'
import { groupOf } from './rows.ts'
import { isBesidePassword } from './secrets.ts'
import { isRegion, isTextField, regionAround, shownControls } from './targets.ts'

/** What a key has changed. */
export const DRAWN_WITHIN = 100

/** What is known of a field. It never leaves this world. */
interface Notes {
  /** What it held when it was last reported. */
  reported?: string
  /** Whether the user has entered something that is not yet reported. */
  isEntered?: boolean
  /** What the page has written where the user had. */
  chosen?: string
  /** What it held before the user began to write there, and how that was formatted. */
  given?: string
  formats?: string[]
  /** Whether the user has replaced all of that. */
  isReplaced?: boolean
}

let notes = new WeakMap<HTMLElement, Notes>()
/** The field that the user is writing in, with what it held before, and as it was. A text can bring a list around it. */
let writing:
  | {
      field: HTMLElement
      before: string
      el?: StepTarget
      peers?: Peers
      texts?: Pick<SkillStep & PageTexts, 'about' | 'said'>
    }
  | undefined

function notesOf(field: HTMLElement): Notes {
  const known = notes.get(field) ?? {}
  notes.set(field, known)
  return known
}

function noteGiven(field: HTMLElement, text: string): void {
  const known = notesOf(field)
  if (known.reported) known.chosen = text
  known.given = text
  known.formats = formatsIn(field)
  known.isReplaced = false
}

/** A part of it is no name of anything, and who changes one wants the whole. */
const isAmount = (text: string) => /^\d{0,6}(?:[.,]\d{1,2})?$/.test(text.trim())

/** Of a text that others go on with until the replay, the user's part is what they have added. */
function typedInto(field: HTMLElement, value: string): Pick<TypeStep, 'value' | 'adds' | 'over'> {
  const { given: before = '', chosen, isReplaced } = notesOf(field)
  const isLine = field instanceof HTMLInputElement
  // A date or a number is chosen as a whole. An address has no place for the caret either.
  const hasCaret = !isLine || field.selectionStart !== null
  // What was cut out can have been put back.
  const isAnew = isReplaced && !value.includes(before)
  if (!(hasCaret || field.type === 'email') || isAnew) return { value }
  // Notes that were empty can hold somebody's by then.
  if (!/\S/.test(before)) return { value, ...(!isLine && { over: '' }) }
  // A field of one line is filled in anew, but for what its page has written for a choice.
  const canAdd = hasCaret && (!isLine || chosen === before) && value.length > before.length
  if (canAdd && value.startsWith(before)) return { value: value.slice(before.length), adds: 'after' }
  if (canAdd && value.endsWith(before)) return { value: value.slice(0, -before.length), adds: 'before' }
  return isAmount(before) && isAmount(value) ? { value } : { value, over: before }
}

/** Lists, headings and the like that the user has made in an editor. */
const newFormats = (field: HTMLElement) => [
  ...new Set(formatsIn(field).filter(each => !notesOf(field).formats?.includes(each))),
]

export function reportTyping(
  field: HTMLElement,
  { repeatsSecret = false, keepsFocus = false, value = heldText(field) } = {},
): void {
  const known = notesOf(field)
  const begun = writing?.field === field ? writing : undefined
  if (begun) writing = undefined
  // A page may have emptied the field since, and the user typed the same again.
  const isRewritten = begun !== undefined && value !== begun.before
  const isNew = (isRewritten || value !== known.reported) && (value !== '' || isTextField(field))
  // A page writes there what was chosen from its list, and the replay may choose something else.
  const isUsers = known.isEntered
  if (!isUsers && value !== known.reported) noteGiven(field, value)
  known.reported = value
  known.isEntered = false
  if (isPasswordField(field)) {
    if (isNew || repeatsSecret) report({ t: 'login' })
  } else if (isSensitiveField(field)) {
    if (isNew || repeatsSecret)
      report({
        ...{ t: 'type', el: describe(field), sensitive: true },
        besidePassword: isBesidePassword(field),
      })
  } else if (isNew && isTextField(field) && field.maxLength === 1) {
    // A code that was sent to the user is typed so, a digit in each.
    reportForAgent(describe(field))
  } else if (isNew && isUsers) {
    const typed = typedInto(field, value)
    const formats = newFormats(field)
    const el = begun?.el ?? describe(field)
    report({
      ...{ t: 'type', el, ...typed, besidePassword: isBesidePassword(field) },
      peers: begun?.peers ?? peersOf(field, el),
      ...begun?.texts,
      ...(formats.length > 0 && { formats }),
      ...(keepsFocus && { keepsFocus }),
    })
    if (field.matches('[role="spinbutton"]')) followDatePart(field, value)
  }
}

/** Some leave a part of a date with its last digit, and draw that only then. */
function followDatePart(part: HTMLElement, reported: string): void {
  setTimeout(() => {
    if (heldText(part) !== reported) reportForAgent(describe(part))
  }, DRAWN_WITHIN)
}

/** A saved login is filled in without a word from the user's keys. Left out, the replay would send an empty form. */
export function reportFilledLogin(form: HTMLFormElement | null): void {
  for (const field of form ? document.getElementsByTagName('input') : []) {
    const isFilled = field.value !== '' && field.value !== field.defaultValue
    if (field.form === form && isFilled && isPasswordField(field)) reportTyping(field)
  }
}

export const writtenField = (): HTMLElement | undefined => writing?.field

/** What the user has written that is not yet reported. */
export function newText(): { field: HTMLElement; value: string } | undefined {
  if (!writing) return undefined
  const { field, before } = writing
  const value = heldText(field)
  return value === before ? undefined : { field, value }
}

/** Whether the page has come to say this since the user began to write. */
export const isSaidSince = (text: string): boolean =>
  writing?.texts?.said?.includes(text.toLowerCase()) === false

/** A list of suggestions takes a click, and the Stop button its own, while the field still has the focus. */
export function finishWriting(keepsFocus = false): void {
  const text = newText()
  if (text) reportTyping(text.field, { keepsFocus, value: text.value })
  writing = undefined
}

/** What is written there can be a secret that nothing marks as one. */
export function reportComponent(component: Element): void {
  finishWriting()
  reportWithin(component)
}

/** Without spaces and new lines, and whatever the letters are shown as. */
const plain = (text: string) => text.replace(/\s+/g, '').toLowerCase()

/** A new line is the user's, also where the editor draws it itself and the engine tells of none. */
function hasOnlyNewLines(field: HTMLElement, before: string | undefined): boolean {
  const now = heldText(field)
  return isRegion(field) && before !== undefined && now !== before && plain(now) === plain(before)
}

export function startWriting(target: EventTarget | null): void {
  if (writing?.field === target || !(isTextField(target) || isRegion(target))) return
  finishWriting()
  const before = heldText(target)
  const { reported, given } = notesOf(target)
  if (before !== reported && !hasOnlyNewLines(target, reported ?? given)) noteGiven(target, before)
  noteText(target, shownControls())
  const el = describe(target)
  const said = textOfPage()
  writing = {
    field: target,
    before,
    el,
    peers: peersOf(target, el),
    texts: { about: textsAbout(target, true, said), said },
  }
}

/** An editor can put in the text itself, and the engine then tells of none. */
export function onEntry({ target }: Event): void {
  const region = regionAround(target)
  startWriting(region ?? target)
  if (region) notesOf(region).isEntered = true
}

/** Who replaces all that a field holds wants their text there, whatever that was. */
export function onEdit(event: InputEvent): void {
  onEntry(event)
  const { field } = writing ?? {}
  const isWhole = field && plain(String(getSelection())) === plain(heldText(field))
  if (isWhole && /^(?:insert|delete)/.test(event.inputType)) notesOf(field).isReplaced = true
}

export function noteInput(field: HTMLElement): void {
  const known = notesOf(field)
  const held = heldText(field)
  known.isEntered = true
  if (held === '') known.isReplaced = true
  // Taken back, or pasted again.
  else if (held === known.given) known.isReplaced = false
}

/** What a program writes is no step of the user's, also when the field is left by their next click. */
export function noteScripted(field: HTMLElement): void {
  if (writing?.field === field) writing = undefined
  notesOf(field).reported = heldText(field)
}

/** For a text that has come into a field without the user's keys, but by their choice. */
export function takeForTyped(field: HTMLElement): void {
  const known = notesOf(field)
  known.isEntered = true
  known.isReplaced = true
}

export const isEntered = (field: HTMLElement): boolean => notesOf(field).isEntered === true

/** Enter sends many a message from a field of several lines, which is then empty, or waits as it is for the site. */
export function followEnter(event: KeyboardEvent, field: HTMLElement): void {
  const contentOf = () => (isTextField(field) ? field.value : field.innerHTML)
  const content = contentOf()
  const before = heldText(field)
  const under = groupOf(field, 'thing')
  finishWriting()
  setTimeout(() => {
    const isEmptied = !/\S/.test(heldText(field))
    const isSent = event.defaultPrevented && /\S/.test(before) && (isEmptied || contentOf() === content)
    if (isSent) return report({ t: 'key', key: 'Enter', ...(under && { under }) })
    if (writing || !hasOnlyNewLines(field, before)) return
    writing = { field, before }
    notesOf(field).isEntered = true
  })
}

export function forgetWriting(): void {
  notes = new WeakMap()
  writing = undefined
}
