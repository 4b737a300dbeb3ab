import { SKILL_PAGE_SCRIPT, type SkillPageScript } from '../../messages/skills.ts'
import { SECRET_MARK } from '../../messages/tabs/passwordFields.ts'
import { bringIntoView, chooseOption, takesInsertedText, typeInto } from '../agent/controls.ts'
import { getLoginFields } from '../passwords/fields.ts'
import { controlOf, isTurnedOn } from './boxes.ts'
import { findTarget } from './locate.ts'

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
  return !hit || !(element.contains(hit) || controlOf(hit) === controlOf(element))
}

/** Not part of the script that every page gets: a replay brings it along, into the agent's world. */
const script: SkillPageScript = {
  locate(target) {
    const element = findTarget(target)
    // A click on it would do nothing, and count as done.
    if (!element || controlOf(element).matches(':disabled')) return null
    for (const other of document.querySelectorAll(`[${MARK}]`)) other.removeAttribute(MARK)
    element.setAttribute(MARK, '1')
    const middle = bringIntoView(element)
    return middle && { ...middle, isCovered: isCovered(element, middle), isOn: isTurnedOn(element) }
  },

  type(text, isSecret) {
    const element = marked()
    if (!element) return 'gone'
    if (isSecret) element.setAttribute(SECRET_MARK, '')
    const fault = typeInto(element, text)
    if (!fault && takesInsertedText(element)) announceChangeOnce(element)
    return fault
  },

  choose(option) {
    const select = marked()
    if (!(select instanceof HTMLSelectElement)) return false
    const wanted = option.toLowerCase()
    const options = [...select.options]
    // The text is what was recorded; another option may have it as its value.
    const chosen =
      options.find(({ text }) => text.trim().toLowerCase() === wanted) ??
      options.find(({ value }) => value.toLowerCase() === wanted)
    if (chosen) chooseOption(select, chosen)
    return chosen !== undefined
  },

  hasLoginForm: () => getLoginFields() !== undefined,
}
Object.assign(globalThis, { [SKILL_PAGE_SCRIPT]: script })
