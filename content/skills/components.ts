import type { StepTarget } from '../../messages/skills.ts'
import { isField } from './controls.ts'
import { corvDescribe } from './describe.ts'

/** A field that a page's script draws, in a tree of its own. */
export const isComponent = (element: Element): boolean => element.localName.includes('-')

const CONTROLS = 'a[href], button, summary, input, select, textarea, [role="button"], [tabindex="0"]'

/** The control that an event has hit within a web component. */
function controlWithin(event: Event): Element | undefined {
  const path = event.composedPath()
  const within = path.slice(0, path.indexOf(event.target!)) as Element[]
  return within.find(each => each instanceof Element && each.matches(CONTROLS))
}

/** Whether an event has hit the button that a web component draws in its middle, where a click on the component comes. */
export function hitsMainButton(event: Event): boolean {
  const control = controlWithin(event)
  if (!control?.matches('a, button, [role="button"]')) return false
  const { left, right, top, bottom } = control.getBoundingClientRect()
  const { x, y, width, height } = (event.target as Element).getBoundingClientRect()
  const [middle, centre] = [x + width / 2, y + height / 2]
  return left <= middle && middle <= right && top <= centre && centre <= bottom
}

/** Whether the user has done something within a web component that no other click or text repeats. */
export function isWithinComponent(event: Event): boolean {
  const { target, type } = event
  const control = controlWithin(event)
  if (type !== 'click') return control !== undefined || (target instanceof Element && isComponent(target))
  return control !== undefined && !(isField(control) || hitsMainButton(event))
}

/** What is within a component are its options, or a hint. */
export function describeComponent(component: Element): StepTarget {
  const { text: _, ...el } = corvDescribe(component)
  const label = component.getAttribute('label')
  return label ? { ...el, label } : el
}

export const namedComponents = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>('form [name]')].filter(isComponent)

/** The page is not to hear of it: it may take the event for the sending of the form. */
function readForm(form: HTMLFormElement): FormData {
  const silence = (event: Event) => event.stopImmediatePropagation()
  addEventListener('formdata', silence, true)
  try {
    return new FormData(form)
  } finally {
    removeEventListener('formdata', silence, true)
  }
}

/** What a field would send, however it is made. */
export function valueIn(field: Element): string {
  if (!isComponent(field)) return (field as HTMLInputElement).value
  const form = field.closest('form')
  return form ? readForm(form).getAll(field.getAttribute('name')!).join('') : ''
}
