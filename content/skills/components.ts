import type { StepTarget } from '../../messages/skills.ts'
import { corvDescribe } from './describe.ts'

/** A field that a page's script draws, in a tree of its own. */
export const isComponent = (element: Element): boolean => element.localName.includes('-')

/** One that draws a button in its middle. Others have one at their side, such as to empty a field. */
export function isButtonComponent(element: Element): boolean {
  const button = element.shadowRoot?.querySelector('button, a[href], [role="button"]')
  if (!button) return false
  const { left, right, top, bottom } = button.getBoundingClientRect()
  const { x, y, width, height } = element.getBoundingClientRect()
  const [middle, centre] = [x + width / 2, y + height / 2]
  return left <= middle && middle <= right && top <= centre && centre <= bottom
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
