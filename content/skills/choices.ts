import type { StepTarget } from '../../messages/skills.ts'
import { corvDescribe, isVisible, ownText } from '../pageElements/describe.ts'
import { isOpened } from './boxes.ts'
import { fieldDrawnBy, isDrawn, partWithHand, rowSaying, unmarkedControl, unmarkedRow } from './lists.ts'
import { describe, report } from './report.ts'
import { isDay } from './rows.ts'
import { isClickable, isOfOption, isTextField, shownControls } from './targets.ts'
import {
  DRAWN_WITHIN,
  finishWriting,
  isEntered,
  isSaidSince,
  newText,
  reportComponent,
  reportTyping,
  takeForTyped,
  writtenField,
} from './writing.ts'

/** What the user chooses in lists and calendars, which are drawn in many ways. */

/** A row as it was before it was chosen, what had opened its list, and the text that had brought it. */
interface Choice {
  el: StepTarget
  openers: StepTarget[]
  typed?: { field: HTMLElement; value: string } | undefined
}

/**
 * What may have opened a list or a calendar since the last step, with the controls that were there before. Of a key, only
 * the list's own state tells whether it has.
 */
let opening: { by: StepTarget[]; controls: Set<Element>; byKey?: Element } | undefined
/** Where the user goes through a list with the arrow keys, and what they had written there. */
let browsed: { field: HTMLInputElement; text: string } | undefined
/** The row of a list that the mouse went down on, with where the focus was. */
let pressed: (Choice & { row: Element; focused: Element | null; isKnown: boolean }) | undefined

/** Of a calendar, or a list, that opens with its field. A click beside a list's field can have given it the focus. */
function openersOf(control: Element): StepTarget[] {
  if (!opening || opening.controls.has(control)) return []
  if (opening.byKey && !isOpened(opening.byKey)) return []
  const { activeElement: focused } = document
  const hasField = focused !== control && focused?.matches('input[role="combobox"]')
  return hasField ? [describe(focused!)] : opening.by
}

export function noteOpener(target: Element, control: Element | undefined): void {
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

function reportSteps(openers: StepTarget[]): void {
  for (const el of openers) report({ t: 'click', el })
  opening = undefined
}

export const reportOpeners = (control: Element): void => reportSteps(openersOf(control))

/** A row without a mark is known by its words: the page can say them again, for screen readers. */
const describeChoice = (row: Element) => (isClickable(row) || isDay(row) ? describe : corvDescribe)(row)

export const choiceOf = (row: Element): Choice => ({ el: describeChoice(row), openers: openersOf(row) })

export function reportChoice({ el, openers, typed }: Choice): void {
  reportSteps(openers)
  if (typed) reportTyping(typed.field, { keepsFocus: true, value: typed.value })
  report({ t: 'click', el })
}

export function notePress(target: Element, control: Element | undefined): void {
  pressed = undefined
  const listed = control ?? unmarkedRow(target)
  const field = writtenField()
  // A list that lies over nothing is known by the mouse's hand, the text that has brought it, or what the press does.
  const row =
    listed ?? (field && [target.closest('li'), target].find(part => part?.contains(field) === false))
  if (!row || (control && !isOfOption(control))) return
  const { activeElement: focused } = document
  // Once a calendar has taken the focus from its field, it can as well be any other layer.
  const isOfField = focused instanceof HTMLInputElement || Boolean(opening?.by.length)
  if (!(control || isOfField || isDay(row))) return
  const isKnown = Boolean(listed ?? unmarkedControl(target)) || isSaidSince(ownText(row))
  pressed = { ...choiceOf(row), typed: newText(), row, focused, isKnown }
}

/** For a click that is a step by itself. One that is heard once the row has gone is on what lies behind. */
export function forgetPress(): void {
  if (pressed && isVisible(pressed.row)) pressed = undefined
}

/** Some lists choose before a click is heard, and are gone then. Others have no marks, but leave the focus to their field. */
export function followPress(): void {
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

/**
 * The row of a list that the keyboard is on, and that Enter takes, as a click would. At the replay none is marked yet, and
 * Enter would send the form.
 */
export function markedRow(field: Element): Element | undefined {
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

/** Of a list that nothing is typed into. Some open with the first letter of what is looked for. */
export function opensByKey(key: string, list: Element): boolean {
  if (!/^(?:Enter|Arrow(?:Up|Down)|.)$/.test(key) || isOpened(list) !== false) return false
  opening = { by: [describe(list)], controls: shownControls(), byKey: list }
  followClosedList(list)
  return true
}

const shownIn = (field: Element) => (isTextField(field) ? field.value : ownText(field))

/** Some lists take the marked row by it, too, and keep the focus or write its text into the field. */
export function followTab(event: KeyboardEvent, field: Element, offered: Choice | undefined): void {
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
export function followFocus(): void {
  const controls = shownControls()
  setTimeout(() => {
    const { activeElement: field } = document
    if (isTextField(field)) opening = { by: [describe(field)], controls }
  })
}

/** It can open a list. What the user has typed opens it at the replay, too. */
export function followArrow(field: HTMLInputElement): void {
  if (browsed?.field !== field) browsed = { field, text: field.value }
  if (!isEntered(field)) opening ??= { by: [], controls: shownControls() }
}

/** The row whose text an arrow key has brought into the field. The page can hold more of it than that. */
export function offeredChoice(): Choice | undefined {
  const { field, text } = browsed ?? {}
  const row = field && text && field.value !== text ? rowSaying(field.value) : undefined
  return row && { el: describeChoice(row), openers: [], typed: { field: field!, value: text! } }
}

/** An arrow key can have brought a suggestion's text into the field, and the engine tells of none. */
export function noteOffered(): boolean {
  const { field, text } = browsed ?? {}
  browsed = undefined
  if (!field || field.value === text) return false
  opening = undefined
  takeForTyped(field)
  return true
}

export function forgetBrowsed(): void {
  browsed = undefined
}

export function forgetChoices(): void {
  opening = undefined
  browsed = undefined
  pressed = undefined
}
