import { textOf } from './passwordText.ts'

/** Filled by the generator, whatever the user has made of it since. */
const generatedInto = new WeakSet<HTMLInputElement>()
/** A page may have made other fields by now. */
let generated: string | undefined

export function noteGenerated(field: HTMLInputElement): void {
  generatedInto.add(field)
  generated = field.value
}

export const isGenerated = (field: HTMLInputElement): boolean =>
  generatedInto.has(field) || textOf(field) === generated
