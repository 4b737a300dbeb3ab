import { isBox } from './controls.ts'

/** A field that a page's script draws, in a tree of its own. */
export const isComponent = (element: Element): boolean => element.localName.includes('-')

/** One that draws a button in its whole place. Others have a small one, such as to empty a field. */
export function isButtonComponent(element: Element): boolean {
  const button = element.shadowRoot?.querySelector('button, a[href], [role="button"]')
  if (!button) return false
  const [own, drawn] = [element, button].map(each => each.getBoundingClientRect()) as [DOMRect, DOMRect]
  return drawn.width > 0.8 * own.width && drawn.height > 0.8 * own.height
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

/** What it holds is in the fields that it draws, or else told to its form alone. */
function heldByComponent(component: Element): string {
  const drawn = component.shadowRoot?.querySelectorAll('input, textarea') ?? []
  const held = [...(drawn as Iterable<HTMLInputElement>)].map(field =>
    isBox(field) && !field.checked ? '' : field.value,
  )
  const form = held.length === 0 && component.closest('form')
  return form ? readForm(form).getAll(component.getAttribute('name')!).join('') : held.join('')
}

/** What a field would send, however it is made. */
export const valueIn = (field: Element): string =>
  isComponent(field) ? heldByComponent(field) : (field as HTMLInputElement).value
