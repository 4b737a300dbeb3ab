import { isDate } from '../../ext/passingTexts.ts'
import { HEADINGS } from '../pageElements/controls.ts'
import { isVisible, linesOf } from '../pageElements/describe.ts'
import { isPrice, isState } from '../pageElements/kindsOfText.ts'
import { isBefore } from '../pageElements/surroundings.ts'

/** "3 selected", "Inbox (3)", "Worked: 7 h" and "21 °C". */
const isCount = (line: string): boolean =>
  /^\d{1,3} \p{Ll}|\(\d+\)|\d ?°|: .*(?<!\d)\d{1,3}(?!\d)/u.test(line)
/** A short number can be the row's place in the list. An address of a computer has several. */
const isName = (line: string): boolean =>
  /\p{L}|\d{4}|\d\.\d+\.\d/u.test(line) && ![isPrice, isDate, isState, isCount].some(isOther => isOther(line))
/** "12 left" or "3 days ago" says something else tomorrow. */
export const isLastingName = (line: string): boolean => isName(line) && !/(?<!\d)\d{1,3}\s?\p{L}/u.test(line)

/** What they say can change with each click, but for what has opened a part of the page: that names it. */
const CONTROLS = `:is(button, [role="button"], [role="tab"]):not([aria-expanded="true"], [aria-selected="true"]), select, textarea, [contenteditable]`

/** What a row says outside of its controls. One that shows only under the mouse says what it will then. */
export function textsIn(row: Element, part: Element, isLeftOut: (each: Element) => boolean): string[] {
  const isHidden = isVisible(row) ? (each: Element) => !isVisible(each) : () => false
  return linesOf(row, each => each === part || each.matches(CONTROLS) || isHidden(each) || isLeftOut(each))
}

/** The lines of the first heading that a row has above a part. */
export function headingIn(row: Element, part: Element): string[] {
  for (const each of row.querySelectorAll(HEADINGS)) {
    if (each.contains(part) || !isBefore(each, part) || !isVisible(each)) continue
    const lines = linesOf(each, it => it.matches(CONTROLS)).filter(line => isName(line) || isState(line))
    if (lines.length > 0) return lines
  }
  return []
}
