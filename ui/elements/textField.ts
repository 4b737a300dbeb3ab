import { make } from './make.ts'

/** A line to type into. What is typed is a name, an address or a key: neither remembered nor spell-checked. */
export const textField = (options: Partial<HTMLInputElement> = {}): HTMLInputElement =>
  Object.assign(make('input', 'field'), { spellcheck: false, autocomplete: 'off' }, options)
