import { linkAddress } from '../pageElements/describe.ts'

const SWITCHES = '[role="checkbox"], [role="switch"], [role="menuitemcheckbox"], [aria-pressed]'

/** A click on a label is one on its control. */
export const controlOf = (element: Element): Element => element.closest('label')?.control ?? element

/** Whether a field holds something, or a box is ticked. */
export const isFilled = (field: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement): boolean =>
  field.matches('[type="checkbox"], [type="radio"]')
    ? (field as HTMLInputElement).checked
    : field.value !== ''

/** Whether the box or switch is on that a click on this element turns; nothing where it turns none. */
export function isTurnedOn(element: Element): boolean | undefined {
  // In a label, too, these do what is their own.
  const control = element.matches('a, button') ? element : controlOf(element)
  if (control instanceof HTMLInputElement && control.type === 'checkbox') return control.checked
  const state = control.getAttribute('aria-checked') ?? control.getAttribute('aria-pressed')
  if (control.matches('[aria-multiselectable="true"] [role="option"]')) return control.ariaSelected === 'true'
  return control.matches(SWITCHES) ? state === 'true' : undefined
}

/** Whether that is open which a click on this element opens. A link leads on in any case. */
export function isOpened(element: Element): boolean | undefined {
  const { parentElement: around } = element
  if (element.matches('summary') && around instanceof HTMLDetailsElement) return around.open
  const isOpener = element.matches('[aria-expanded]') && linkAddress(element) === ''
  return isOpener ? element.ariaExpanded === 'true' : undefined
}
