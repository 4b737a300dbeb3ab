import type { StepTarget } from '../../messages/skills.ts'
import { corvDescribe, ownText } from '../pageElements/describe.ts'

const isComponent = (element: Element): boolean => element.localName.includes('-')

const BUTTONS = 'a[href], button, [role="button"]'
const CONTROLS = `${BUTTONS}, summary, input, select, textarea, [contenteditable], [tabindex="0"]`

/** The control that an event has hit within a web component. */
function controlWithin(event: Event): Element | undefined {
  const path = event.composedPath()
  const within = path.slice(0, path.indexOf(event.target!)) as Element[]
  return within.find(each => each instanceof Element && each.matches(CONTROLS))
}

/**
 * Whether an event has hit the only button of a web component, where a click on its middle comes. The words on it are the
 * page's own: else it could be another one at the replay.
 */
export function hitsOnlyButton(event: Event): boolean {
  const component = event.target as Element
  const control = controlWithin(event)
  const isOnly = component.shadowRoot?.querySelectorAll(CONTROLS).length === 1
  if (!control?.matches(BUTTONS) || !isOnly || ownText(component) === '') return false
  const { left, right, top, bottom } = control.getBoundingClientRect()
  const { x, y, width, height } = component.getBoundingClientRect()
  const [middle, centre] = [x + width / 2, y + height / 2]
  return left <= middle && middle <= right && top <= centre && centre <= bottom
}

/** Whether the user has done something within a web component that no other step repeats. */
export function isWithinComponent(event: Event): boolean {
  const control = controlWithin(event)
  if (event.type === 'input') return control !== undefined || isComponent(event.target as Element)
  return control !== undefined && !(control.matches(':read-write') || hitsOnlyButton(event))
}

/** A web component can be a control itself, and say so to nobody, or let nobody see what it draws. */
export function isControlItself(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement && isComponent(target)) || target.matches(':read-write')) return false
  // Of several radio buttons only the chosen one can be reached by Tab.
  if (target.shadowRoot) return target.hasAttribute('tabindex')
  // What is chosen from its list is a step of its own.
  if (target.matches('[role="combobox"]')) return false
  return target.tabIndex >= 0 || target.childElementCount === 0
}

/** What is within a component are its options, or a hint. */
export function describeComponent(component: Element): StepTarget {
  const { text: _, ...el } = corvDescribe(component)
  const label = component.getAttribute('label')
  return label ? { ...el, label } : el
}
