import type { Peers, SkillStep, StepTarget, TypeStep } from '../../messages/skills.ts'
import { isOpened, isTurnedOn } from './boxes.ts'
import { describeComponent, hitsOnlyButton, isControlItself, isWithinComponent } from './components.ts'
import { corvDescribe, formatsIn, heldText, isVisible, linesOf, ownText } from './describe.ts'
import { BANNER_ANSWER, isShown } from './dialogs.ts'
import { followFilling, takeFilled } from './filled.ts'
import { canBeHit, noteSent, noteText, peersOf } from './hits.ts'
import {
  fieldDrawnBy,
  isDrawn,
  looksOf,
  partWithHand,
  rowSaying,
  unmarkedControl,
  unmarkedRow,
} from './lists.ts'
import { describeRow, groupOf, isDay } from './rows.ts'
import { followFieldTypes, isBesidePassword, isPasswordField, isSensitiveField } from './secrets.ts'
import { LAYER } from './surroundings.ts'

type TextField = HTMLInputElement | HTMLTextAreaElement

const CLICKABLE = [
  'a, button, summary, label, option, [onclick]',
  ...['button', 'link', 'tab', 'option', 'treeitem', 'checkbox', 'radio', 'switch'].map(
    role => `[role="${role}"]`,
  ),
  '[role^="menuitem"]',
  ...['checkbox', 'radio', 'submit', 'button', 'image', 'reset'].map(type => `input[type="${type}"]`),
].join()
/** The engine clicks none of them for a key: their page acts at that itself. */
const DRAWN_CONTROLS = ['button', 'link', 'tab', 'checkbox', 'radio', 'switch']
  .map(role => `[role="${role}"]:not(a[href], button, input, summary)`)
  .join()
const TEXT_TYPES = /^(text|search|email|tel|url|number|range|date|datetime-local|month|week|time|password)$/
/** What a key has changed. */
const DRAWN_WITHIN = 100
const REGION = '[contenteditable=""], [contenteditable="true"]'

const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement && TEXT_TYPES.test(target.type))

const isRegion = (target: unknown): target is HTMLElement =>
  target instanceof HTMLElement && target.isContentEditable && target.hasAttribute('contenteditable')

/** What each field held when it was last reported. It never leaves this world. */
let reported = new WeakMap<HTMLElement, string>()
/** Where the user has entered something that is not yet reported. */
let entered = new WeakSet<HTMLElement>()
/** What the page has written where the user had. */
let chosen = new WeakMap<HTMLElement, string>()
/** What each field held before the user began to write there. */
let given = new WeakMap<HTMLElement, string>()
/** How that was formatted. */
let givenFormats = new WeakMap<HTMLElement, string[]>()
/** Where the user has replaced all of that. */
let replaced = new WeakSet<HTMLElement>()
/** The field that the user is writing in, with what it held before, and as it was. A text can bring a list around it. */
let writing: { field: HTMLElement; before: string; el?: StepTarget; peers?: Peers } | undefined
/** The web component that the last step was in. */
let lastComponent: Element | undefined
let lastClicked: Element | undefined
/** Tells the click that the engine adds to the user's last action. */
let isEcho: ((click: MouseEvent) => boolean) | undefined
/**
 * What may have opened a list or a calendar since the last step, with the controls that were there before. Of a key, only
 * the list's own state tells whether it has.
 */
let opening: { by: StepTarget[]; controls: Set<Element>; byKey?: Element } | undefined
/** Where the user goes through a list with the arrow keys, and what they had written there. */
let browsed: { field: HTMLInputElement; text: string } | undefined
/** As it was when the mouse went down: some menus open before the click. */
let wasOpened: boolean | undefined
/** The row of a list that the mouse went down on, with where the focus was. */
let pressed: (Choice & { row: Element; focused: Element | null; isKnown: boolean }) | undefined

/** A row as it was before it was chosen, what had opened its list, and the text that had brought it. */
interface Choice {
  el: StepTarget
  openers: StepTarget[]
  typed?: { field: HTMLElement; value: string } | undefined
}

const describe = (element: Element): StepTarget => ({ ...corvDescribe(element), ...describeRow(element) })

/** The banner about cookies that the last click has answered. */
let banner: Element | undefined

/** Any other question may be a part of the task, and its answer be missed. */
function bannerAround(control: Element): Element | undefined {
  let at: Element | null = control
  while (at && !(at.matches(LAYER) || /fixed|sticky/.test(getComputedStyle(at).position)))
    at = at.parentElement
  const answer = ownText(control) || (control.ariaLabel ?? '')
  // Also a layer that holds the whole page can have a link about cookies.
  const words = at && linesOf(at, each => !isVisible(each) || each.matches('a, button'))
  return at && BANNER_ANSWER.test(answer) && /cookie/i.test(`${answer} ${words}`) ? at : undefined
}

/** A link only leads on, and a box, a list or what opens one is a part of the filling in. */
const canSend = (step: SkillStep, clicked: Element | undefined) =>
  step.t === 'key' ||
  (step.t === 'click' &&
    clicked !== undefined &&
    !(isOfOption(clicked) || isTextField(clicked)) &&
    step.el.href === undefined &&
    step.on === undefined)

function report(step: SkillStep, clicked?: Element): void {
  lastComponent = undefined
  if (step.t === 'key') noteSent()
  const pastBanner = banner && !isShown(banner) ? ({ pastBanner: true } as const) : {}
  banner = clicked && bannerAround(clicked)
  const filled = canSend(step, clicked) ? takeFilled() : []
  corvellaPage.send('skills:step', { ...step, ...pastBanner, ...(filled.length > 0 && { filled }) })
}

function noteGiven(field: HTMLElement, text: string): void {
  if (reported.get(field)) chosen.set(field, text)
  given.set(field, text)
  givenFormats.set(field, formatsIn(field))
  replaced.delete(field)
}

/** A part of it is no name of anything, and who changes one wants the whole. */
const isAmount = (text: string) => /^\d{0,6}(?:[.,]\d{1,2})?$/.test(text.trim())

/** Of a text that others go on with until the replay, the user's part is what they have added. */
function typedInto(field: HTMLElement, value: string): Pick<TypeStep, 'value' | 'adds' | 'over'> {
  const before = given.get(field) ?? ''
  const isLine = field instanceof HTMLInputElement
  // A date or a number is chosen as a whole. An address has no place for the caret either.
  const hasCaret = !isLine || field.selectionStart !== null
  // What was cut out can have been put back.
  const isReplaced = replaced.has(field) && !value.includes(before)
  if (!(hasCaret || field.type === 'email') || isReplaced) return { value }
  // Notes that were empty can hold somebody's by then.
  if (!/\S/.test(before)) return { value, ...(!isLine && { over: '' }) }
  // A field of one line is filled in anew, but for what its page has written for a choice.
  const canAdd = hasCaret && (!isLine || chosen.get(field) === before) && value.length > before.length
  if (canAdd && value.startsWith(before)) return { value: value.slice(before.length), adds: 'after' }
  if (canAdd && value.endsWith(before)) return { value: value.slice(0, -before.length), adds: 'before' }
  return isAmount(before) && isAmount(value) ? { value } : { value, over: before }
}

/** Lists, headings and the like that the user has made in an editor. */
const newFormats = (field: HTMLElement) => [
  ...new Set(formatsIn(field).filter(each => !givenFormats.get(field)?.includes(each))),
]

function reportTyping(
  field: HTMLElement,
  { repeatsSecret = false, keepsFocus = false, value = heldText(field) } = {},
): void {
  // A page may have emptied the field since, and the user typed the same again.
  const isRewritten = writing?.field === field && value !== writing.before
  const isNew = (isRewritten || value !== reported.get(field)) && (value !== '' || isTextField(field))
  const begun = writing?.field === field ? writing : undefined
  if (begun) writing = undefined
  // A page writes there what was chosen from its list, and the replay may choose something else.
  const isUsers = entered.delete(field)
  if (!isUsers && value !== reported.get(field)) noteGiven(field, value)
  reported.set(field, value)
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

/** For what only the agent can do again. */
const reportForAgent = (el: StepTarget) => report({ t: 'click', el, inComponent: true })

/** What is written there can be a secret that nothing marks as one. */
function reportComponent(component: Element): void {
  finishWriting()
  if (component === lastComponent) return
  reportForAgent(describeComponent(component))
  lastComponent = component
}

/** A list of suggestions takes a click, and the Stop button its own, while the field still has the focus. */
function finishWriting(keepsFocus = false): void {
  if (writing && heldText(writing.field) !== writing.before) reportTyping(writing.field, { keepsFocus })
  writing = undefined
}

/** A saved login is filled in without a word from the user's keys. Left out, the replay would send an empty form. */
function reportFilledLogin(form: HTMLFormElement | null): void {
  for (const field of form ? document.getElementsByTagName('input') : []) {
    const isFilled = field.value !== '' && field.value !== field.defaultValue
    if (field.form === form && isFilled && isPasswordField(field)) reportTyping(field)
  }
}

/** Without spaces and new lines, and whatever the letters are shown as. */
const plain = (text: string) => text.replace(/\s+/g, '').toLowerCase()

/** A new line is the user's, also where the editor draws it itself and the engine tells of none. */
function hasOnlyNewLines(field: HTMLElement, before: string | undefined): boolean {
  const now = heldText(field)
  return isRegion(field) && before !== undefined && now !== before && plain(now) === plain(before)
}

function startWriting(target: EventTarget | null): void {
  if (writing?.field === target || !(isTextField(target) || isRegion(target))) return
  finishWriting()
  const before = heldText(target)
  const last = reported.get(target) ?? given.get(target)
  if (before !== reported.get(target) && !hasOnlyNewLines(target, last)) noteGiven(target, before)
  noteText(target, shownControls())
  const el = describe(target)
  writing = { field: target, before, el, peers: peersOf(target, el) }
}

const onWriting = ({ target }: Event) => startWriting(target)

/** An editor can put in the text itself, and the engine then tells of none. */
function onEntry({ target }: Event): void {
  const region = target instanceof Element ? target.closest<HTMLElement>(REGION) : null
  startWriting(region ?? target)
  if (region) entered.add(region)
}

/** Who replaces all that a field holds wants their text there, whatever that was. */
function onEdit(event: InputEvent): void {
  onEntry(event)
  const { field } = writing ?? {}
  const isWhole = field && plain(String(getSelection())) === plain(heldText(field))
  if (isWhole && /^(?:insert|delete)/.test(event.inputType)) replaced.add(field)
}

function clickedControl(event: Event): Element | undefined {
  const { target } = event
  for (let at = target instanceof Element ? target : null; at; at = at.parentElement) {
    // One that takes no keys opens a calendar or the like.
    if (isTextField(at) && at.readOnly) return at
    if (isTextField(at) || at.matches(`select, select *, ${REGION}`)) return undefined
    if (at.matches(CLICKABLE) || (at === target && hitsOnlyButton(event))) return at
  }
  return undefined
}

const CONTROLS = `${CLICKABLE}, input, textarea, ${REGION}`

const shownControls = () => new Set([...document.querySelectorAll(CONTROLS)].filter(isVisible))

/** Of a calendar, or a list, that opens with its field. A click beside a list's field can have given it the focus. */
function openersOf(control: Element): StepTarget[] {
  if (!opening || opening.controls.has(control)) return []
  if (opening.byKey && !isOpened(opening.byKey)) return []
  const { activeElement: focused } = document
  const hasField = focused !== control && focused?.matches('input[role="combobox"]')
  return hasField ? [describe(focused!)] : opening.by
}

function noteOpener(target: Element, control: Element | undefined): void {
  const opener = isTextField(target)
    ? target
    : (target.closest('[role="combobox"], [aria-haspopup]') ?? fieldDrawnBy(target))
  // Some lists and calendars open over their field before its click is heard.
  if (control && control !== opener) return
  const part = opener ? undefined : partWithHand(target)
  // "Next month" brings days that the field alone does not.
  if (opener || !opening) opening = { by: opener ? [describe(opener)] : [], controls: shownControls() }
  if (part) opening = { ...opening, by: [...opening.by, corvDescribe(part)] }
}

function reportOpeners(openers: StepTarget[]): void {
  for (const el of openers) report({ t: 'click', el })
  opening = undefined
}

const isOfOption = (element: Element) => element.closest('[role="option"]') !== null

/** A row without a mark is known by its words: the page can say them again, for screen readers. */
const describeChoice = (row: Element) => (row.matches(CLICKABLE) || isDay(row) ? describe : corvDescribe)(row)

const choiceOf = (row: Element): Choice => ({ el: describeChoice(row), openers: openersOf(row) })

function reportChoice({ el, openers, typed }: Choice): void {
  reportOpeners(openers)
  if (typed) reportTyping(typed.field, { keepsFocus: true, value: typed.value })
  report({ t: 'click', el })
}

function notePress(target: Element, control: Element | undefined): void {
  pressed = undefined
  const known = control ?? unmarkedRow(target)
  // A list that lies over nothing is known only by what the press does.
  const row = known ?? (writing && (target.closest('li') ?? target))
  if (!row || (control && !isOfOption(control))) return
  // Once a calendar has taken the focus from its field, it can as well be any other layer.
  const isOfField = document.activeElement instanceof HTMLInputElement || Boolean(opening?.by.length)
  if (!(control || isOfField || isDay(row))) return
  const typed = writing && { field: writing.field, value: heldText(writing.field) }
  pressed = {
    ...{ ...choiceOf(row), row, focused: document.activeElement },
    ...(typed?.value !== writing?.before && { typed }),
    isKnown: known !== undefined,
  }
}

/** Some lists choose before a click is heard, and are gone then. Others have no marks, but leave the focus to their field. */
function followPress(): void {
  setTimeout(() => {
    if (!pressed) return
    const { row, focused, el, typed, isKnown } = pressed
    const isGone = !isVisible(row)
    const field = focused instanceof HTMLInputElement ? focused : undefined
    const isWritten = typed !== undefined && field?.value === el.text && el.text !== typed.value
    const isLeftToField = field !== undefined && field === document.activeElement
    const isChosen = isKnown || isWritten || (isGone && row.matches('li'))
    if (isChosen && (isGone || (!isOfOption(row) && isLeftToField))) reportChoice(pressed)
    pressed = undefined
  })
}

/** Some show by their classes alone that they are on. Another click would turn them off. */
const withLooks = (element: Element) => ({ ...describe(element), looks: looksOf(element) })

function onClick(event: MouseEvent): void {
  const wasEcho = isEcho?.(event)
  isEcho = undefined
  if (wasEcho) return
  const marked = clickedControl(event)
  const isInComponent = isWithinComponent(event) || (!marked && isControlItself(event.target))
  if (isInComponent && corvellaPage.isUsersDoing(event)) {
    reportComponent(event.target as Element)
    return
  }
  const element = marked ?? (event.target instanceof Element ? unmarkedControl(event.target) : undefined)
  if (!element) return
  if (pressed?.row === element) pressed = undefined
  // Also what is drawn in a label in the place of its box hands the click on.
  const control = element.closest('label')?.control
  if (control && control !== element) isEcho = ({ target }) => target === control
  // A web component can have such a label within it.
  else isEcho = ({ target, timeStamp }) => target === element && timeStamp === event.timeStamp
  if (!corvellaPage.isUsersDoing(event)) return
  if (element instanceof HTMLLabelElement && isTextField(control)) return
  finishWriting(document.activeElement === writing?.field)
  const clicks = element === lastClicked ? event.detail : 1
  lastClicked = element
  if (marked) reportClick(marked, clicks)
  else reportUnmarked(element, clicks)
}

function reportUnmarked(element: Element, clicks: number): void {
  const { x, y, width, height } = element.getBoundingClientRect()
  const inMiddle = document.elementFromPoint(x + width / 2, y + height / 2)?.closest(CONTROLS)
  const el = withLooks(element)
  if (inMiddle && element.contains(inMiddle)) reportForAgent(el)
  else report({ t: 'click', el, clicks, ...(canBeHit(element) && { peers: peersOf(element, el) }) }, element)
}

function reportClick(element: Element, clicks = 1): void {
  if (element.matches('button, input')) reportFilledLogin((element as HTMLButtonElement).form)
  const openers = openersOf(element)
  reportOpeners(openers)
  const isOn = isTurnedOn(element)
  // The engine has ticked a box before its click is heard, but not for one on its label.
  const on = element.matches('input') ? isOn : !isOn
  const opens = isOn === undefined && (wasOpened ?? isOpened(element)) === false
  const isStated = opens || isOn !== undefined
  const el = !isStated && element.matches('button') ? withLooks(element) : describe(element)
  const peers = canBeHit(element) && { peers: peersOf(element, el) }
  report({ t: 'click', el, clicks, ...(isStated && { on }), ...peers }, element)
}

function onChange({ target }: Event): void {
  if (isTextField(target)) reportTyping(target)
  if (!(target instanceof HTMLSelectElement)) return
  const el = describe(target)
  report({
    ...{ t: 'select', el, peers: peersOf(target, el) },
    value: [...target.selectedOptions].map(({ text }) => text.trim()).join('\n'),
  })
}

/** Enter sends many a message from a field of several lines, which is then empty, or waits as it is for the site. */
function followEnter(event: KeyboardEvent, field: HTMLElement): void {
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
    entered.add(field)
  })
}

/** What the engine clicks for Enter in a field of the form. */
const buttonOf = (form: HTMLFormElement | null) =>
  [...(form?.elements ?? [])].find(each => (each as HTMLButtonElement).type === 'submit')

/**
 * The row of a list that the keyboard is on, and that Enter takes, as a click would. At the replay none is marked yet, and
 * Enter would send the form.
 */
function markedRow(field: Element): Element | undefined {
  const row = document.getElementById(field.getAttribute('aria-activedescendant') ?? '') ?? field
  if (!row.matches('[role="option"], [role="menuitem"]') || !isVisible(row)) return undefined
  // Some lists mark a copy for screen readers, which nobody can click.
  return isDrawn(row) ? row : (rowSaying(row.ariaLabel ?? ownText(row)) ?? row)
}

/** Some lists change what is chosen without opening, which no other step repeats. */
function followClosedList(list: Element): void {
  const before = ownText(list)
  setTimeout(() => {
    const isChosen = opening?.byKey === list && isOpened(list) === false
    if (isChosen && ownText(list) !== before) reportComponent(list)
  }, DRAWN_WITHIN)
}

/** Of a list that nothing is typed into. False for a key that can neither open it nor take a row. */
function followListKey(key: string, list: Element): boolean {
  const row = markedRow(list)
  if (row && (key === 'Enter' || key === ' ')) {
    browsed = undefined
    reportChoice(choiceOf(row))
    // The engine clicks a row that is a button or a link.
    isEcho = ({ target, detail }) => target === list && detail === 0
    return true
  }
  // Some open with the first letter of what is looked for.
  const mayOpen = !row && /^(?:Enter|Arrow(?:Up|Down)|.)$/.test(key) && isOpened(list) === false
  if (mayOpen) opening = { by: [describe(list)], controls: shownControls(), byKey: list }
  if (mayOpen) followClosedList(list)
  return mayOpen
}

/** The keys that send a text, save or delete something, and that no step presses again. */
function commandOf({ key, ctrlKey, metaKey }: KeyboardEvent, target: EventTarget | null): string | undefined {
  if (key === 'Delete') return isTextField(target) || isRegion(target) ? undefined : key
  if (!(ctrlKey || metaKey)) return undefined
  if (key.toLowerCase() === 's') return 'Ctrl+S'
  return key === 'Enter' ? 'Ctrl+Enter' : undefined
}

function followCommand(event: KeyboardEvent, command: string): void {
  finishWriting()
  const el = { ...corvDescribe(event.target as Element), label: command }
  setTimeout(() => {
    // Else it is the browser that saves the page.
    if (command !== 'Ctrl+S' || event.defaultPrevented) reportForAgent(el)
  })
}

const shownIn = (field: Element) => (isTextField(field) ? field.value : ownText(field))

/** Some lists take the marked row by it, too, and keep the focus or write its text into the field. */
function followTab(event: KeyboardEvent, field: Element, offered: Choice | undefined): void {
  const row = markedRow(field)
  if (!row) {
    if (offered) reportChoice(offered)
    return
  }
  const [choice, text, before] = [choiceOf(row), ownText(row), shownIn(field)]
  finishWriting()
  setTimeout(() => {
    const now = shownIn(field)
    const isKept = isTextField(field) && event.defaultPrevented && field === document.activeElement
    const isWritten = now !== '' && now !== before && text.includes(now)
    if (isKept || isWritten) reportChoice(choice)
  })
}

/** A calendar can open as soon as its field has the focus. */
function followFocus(): void {
  const controls = shownControls()
  setTimeout(() => {
    const { activeElement: field } = document
    if (isTextField(field)) opening = { by: [describe(field)], controls }
  })
}

/** It can open a list. What the user has typed opens it at the replay, too. */
function followArrow(field: HTMLInputElement): void {
  if (browsed?.field !== field) browsed = { field, text: field.value }
  if (!entered.has(field)) opening ??= { by: [], controls: shownControls() }
}

/** The row whose text an arrow key has brought into the field. The page can hold more of it than that. */
function offeredChoice(): Choice | undefined {
  const { field, text } = browsed ?? {}
  const row = field && text && field.value !== text ? rowSaying(field.value) : undefined
  return row && { el: describeChoice(row), openers: [], typed: { field: field!, value: text! } }
}

/** An arrow key can have brought a suggestion's text into the field, and the engine tells of none. */
function noteOffered(): boolean {
  const { field, text } = browsed ?? {}
  browsed = undefined
  if (!field || field.value === text) return false
  opening = undefined
  entered.add(field)
  replaced.add(field)
  return true
}

function onKey(event: KeyboardEvent): void {
  const { target, key, isComposing, repeat } = event
  if (repeat) return
  isEcho = undefined
  wasOpened = undefined
  onWriting(event)
  const command = commandOf(event, target)
  if (command) {
    followCommand(event, command)
    return
  }
  const isWritable = (isTextField(target) && !target.readOnly) || isRegion(target)
  if (target instanceof Element && !isWritable && followListKey(key, target)) return
  if ((key === 'Enter' || key === ' ') && target instanceof Element && target.matches(DRAWN_CONTROLS)) {
    finishWriting()
    reportClick(target)
    isEcho = ({ target: clicked }) => clicked === target
    return
  }
  const isChoosing = /^(?:Arrow.*|Home|End| )$/.test(key)
  if (isChoosing && (isWithinComponent(event) || isControlItself(target))) {
    reportComponent(target as Element)
    return
  }
  if (/^Arrow(?:Up|Down)$/.test(key)) {
    if (target instanceof HTMLInputElement && isTextField(target)) followArrow(target)
    return
  }
  const offered = /^(?:Enter|Tab)$/.test(key) ? offeredChoice() : undefined
  const isOffered = noteOffered()
  if (key === 'Tab' && target instanceof Element) followTab(event, target, offered)
  if (key === 'Tab') followFocus()
  if (key !== 'Enter' || isComposing) return
  const [field] = event.composedPath()
  if (field !== target && field instanceof HTMLInputElement) {
    reportComponent(target as Element)
    report({ t: 'key', key })
  }
  const hasLines = target instanceof HTMLTextAreaElement || isRegion(target)
  if (hasLines) followEnter(event, target)
  if (!(target instanceof HTMLInputElement && isTextField(target))) return
  const row = markedRow(target)
  if (row) {
    finishWriting(true)
    reportChoice(choiceOf(row))
    return
  }
  const { value } = target
  const sending = buttonOf(target.form)
  const button = sending && ownText(sending)
  if (!offered) reportTyping(target, { repeatsSecret: true })
  reportFilledLogin(target.form)
  // The engine sends the form by a click on its button.
  isEcho = ({ detail }) => detail === 0
  setTimeout(() => {
    // A list without marks has put its own text there, and sent nothing. Where an arrow key had brought that text, and
    // there is no form, Enter can as well be what searches for it.
    const isChosen = target.value !== value || (isOffered && target.form !== null)
    const isTaken = event.defaultPrevented && target.value !== '' && isChosen
    if (isTaken && offered) return reportChoice(offered)
    if (offered) reportTyping(target, { value })
    if (!isTaken) return report({ t: 'key', key: 'Enter', ...(button && { button }) })
    entered.add(target)
    replaced.add(target)
    reportTyping(target)
  })
}

const ofUser =
  <Kind extends Event>(listener: (event: Kind) => void) =>
  (event: Kind) => {
    if (corvellaPage.isUsersDoing(event)) listener(event)
  }

/** What a program writes is no step of the user's, also when the field is left by their next click. */
function onInput(event: Event): void {
  const { target, isTrusted } = event
  if (!isTrusted) return
  if (!(isTextField(target) || isRegion(target))) {
    // The click that has turned a box is a step already.
    const isBox = target instanceof Element && isTurnedOn(target) !== undefined
    if (!isBox && isWithinComponent(event) && corvellaPage.isUsersDoing(event))
      reportComponent(target as Element)
    return
  }
  if (corvellaPage.isUsersDoing(event)) {
    // Some lists have a field of their own, for the search in them.
    reportOpeners(openersOf(target))
    browsed = undefined
    entered.add(target)
    const held = heldText(target)
    if (held === '') replaced.add(target)
    // Taken back, or pasted again.
    else if (held === given.get(target)) replaced.delete(target)
    return
  }
  if (writing?.field === target) writing = undefined
  reported.set(target, heldText(target))
}

const LISTENERS = {
  // Also hears the clicks of scripts, for their echo.
  click: onClick,
  change: ofUser(onChange),
  keydown: ofUser(onKey),
  beforeinput: ofUser(onEdit),
  paste: ofUser(onEntry),
  input: onInput,
  focusout: ofUser(() => finishWriting()),
  pointerdown: ofUser((event: PointerEvent) => {
    const { target } = event
    noteOffered()
    isEcho = undefined
    const control = clickedControl(event)
    wasOpened = control && isOpened(control)
    if (!(target instanceof Element)) return
    notePress(target, control)
    noteOpener(target, control)
  }),
  pointerup: ofUser(followPress),
}

let isRecording = false

function setRecording(isOn: boolean): void {
  if (isOn === isRecording) return
  isRecording = isOn
  reported = new WeakMap()
  entered = new WeakSet()
  given = new WeakMap()
  givenFormats = new WeakMap()
  chosen = new WeakMap()
  replaced = new WeakSet()
  writing = undefined
  lastComponent = undefined
  lastClicked = undefined
  opening = undefined
  pressed = undefined
  browsed = undefined
  banner = undefined
  noteSent()
  followFieldTypes(isOn)
  // Hears of each action before the recording does.
  followFilling(isOn)
  for (const [type, listener] of Object.entries(LISTENERS)) {
    if (isOn) addEventListener(type, listener as EventListener, true)
    else removeEventListener(type, listener as EventListener, true)
  }
}

/** To be called before the browser writes what the user has chosen into a field: it counts as typed. */
export function noteChoice(field: HTMLElement): void {
  if (!isRecording) return
  startWriting(field)
  entered.add(field)
  replaced.add(field)
}

/** Reports what the user does in this document, once it is told that its tab is recorded. */
export function standByToRecord(): void {
  corvellaPage.on('skills:recording', setRecording)
  corvellaPage.answer('finishWriting', () => finishWriting())
}
