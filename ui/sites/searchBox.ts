import { textField } from '../elements/textField.ts'

/** The search box above a list of sites. */
export function searchBox(label: string, value: string, onInput: (text: string) => void): HTMLInputElement {
  const input = textField({
    type: 'search',
    className: 'field corv-sd-input',
    placeholder: 'Search sites',
    ariaLabel: label,
    value,
  })
  input.dataset.autofocus = ''
  input.addEventListener('input', () => onInput(input.value))
  return input
}
