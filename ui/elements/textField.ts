import { make } from './make.ts'

/** A line to type into. What is typed is a name, an address or a key: neither remembered nor spell-checked. */
export const textField = (options: Partial<HTMLInputElement> = {}): HTMLInputElement =>
  Object.assign(make('input', 'field'), { spellcheck: false, autocomplete: 'off' }, options)

/** Enter in a field, unless it only ends a word that is put together from several keys. */
export function onEnter(field: HTMLInputElement, act: () => unknown): void {
  field.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    act()
  })
}
