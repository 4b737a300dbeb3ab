import { isVisible } from '../pageElements/describe.ts'
import { hitsOnlyButton } from './components.ts'

/** What the user can write in or click. */

export type TextField = HTMLInputElement | HTMLTextAreaElement

const CLICKABLE = [
  'a, button, summary, label, option, [onclick]',
  ...['button', 'link', 'tab', 'option', 'treeitem', 'checkbox', 'radio', 'switch'].map(
    role => `[role="${role}"]`,
  ),
  '[role^="menuitem"]',
  ...['checkbox', 'radio', 'submit', 'button', 'image', 'reset'].map(type => `input[type="${type}"]`),
].join()
const TEXT_TYPES = /^(text|search|email|tel|url|number|range|date|datetime-local|month|week|time|password)$/
const REGION = '[contenteditable=""], [contenteditable="true"]'
export const CONTROLS = `${CLICKABLE}, input, textarea, ${REGION}`

export const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement && TEXT_TYPES.test(target.type))

export const isRegion = (target: unknown): target is HTMLElement =>
  target instanceof HTMLElement && target.isContentEditable && target.hasAttribute('contenteditable')

export const regionAround = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(REGION) : null

export const isClickable = (element: Element): boolean => element.matches(CLICKABLE)

export const isOfOption = (element: Element): boolean => element.closest('[role="option"]') !== null

export const shownControls = (): Set<Element> =>
  new Set([...document.querySelectorAll(CONTROLS)].filter(isVisible))

export function clickedControl(event: Event): Element | undefined {
  const { target } = event
  for (let at = target instanceof Element ? target : null; at; at = at.parentElement) {
    // One that takes no keys opens a calendar or the like.
    if (isTextField(at) && at.readOnly) return at
    if (isTextField(at) || at.matches(`select, select *, ${REGION}`)) return undefined
    if (isClickable(at) || (at === target && hitsOnlyButton(event))) return at
  }
  return undefined
}
