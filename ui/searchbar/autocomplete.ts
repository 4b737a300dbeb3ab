import { isWebAddress, withoutWww } from '../../ext/addresses.ts'
import { urlParser } from '../util/urlParser.ts'
import { addressTyped } from './typedAddress.ts'

/** A text that may be written into the field, and the address that it then stands for. */
export type Candidate = [text: string, reference?: string]

export type Completion = { valid: true; matchIndex: number } | { valid: false }

/** The part of a field's text that the user typed: what is selected behind it was offered. */
const typedText = ({ value, selectionStart }: HTMLInputElement): string =>
  value.slice(0, selectionStart ?? undefined)

/** Whether a field still holds the text that an answer was found for. */
export const isStillTyped = (input: HTMLInputElement, text: string): boolean => typedText(input) === text

/**
 * Writes the rest of the first candidate that begins with the typed text into the field, selected, so that typing on
 * replaces it. The field keeps the candidate in `data-autocomplete-text` and `data-autocomplete-ref`.
 */
export function autocomplete(input: HTMLInputElement, candidates: readonly Candidate[]): Completion {
  if (input.selectionEnd !== input.value.length) return { valid: false }
  const typed = typedText(input)
  const start = typed.toLowerCase()
  const matchIndex = candidates.findIndex(([text]) => text.toLowerCase().startsWith(start))
  const match = candidates[matchIndex]
  delete input.dataset.autocompleteText
  delete input.dataset.autocompleteRef
  if (!match) return { valid: false }

  const [text, reference] = match
  input.value = typed + text.slice(typed.length)
  input.setSelectionRange(typed.length, text.length)
  input.dataset.autocompleteText = text
  if (reference) input.dataset.autocompleteRef = reference
  return { valid: true, matchIndex }
}

/**
 * Completes a known address in the shortest form that continues the typed text. Gives 1 when the field then stands
 * for the address, 0 when it stands for a shorter one, such as the front page of its site, and -1 when nothing was
 * completed. Unless it `mayAdd` anything, only what is typed in whole counts.
 */
export function autocompleteURL(input: HTMLInputElement, address: string, mayAdd = true): 1 | 0 | -1 {
  const url = URL.parse(address)
  if (!url) return -1
  const { protocol, host, pathname, search, hash, href } = url
  const siteAddress = (name: string) => URL.parse(`${protocol}//${name}`)?.href
  // The browser's own pages have names like ordinary words, which are typed to be searched.
  const isWeb = isWebAddress(href)
  const typed = typedText(input)
  const whole = addressTyped(typed, address)
  const sites: Candidate[] = isWeb ? [host, withoutWww(host)].map(name => [name, siteAddress(name)]) : []
  const known: Candidate[] = [
    [urlParser.basicURL(address), href],
    [address, href],
  ]
  // "/readme" is another page than "/README".
  const pages = known.filter(([text]) => !isWeb || text.length > typed.length)

  const candidates = mayAdd ? [...sites, ...pages] : []
  const completion = autocomplete(input, whole ? [[typed, whole]] : candidates)
  if (!completion.valid) return -1
  const isSite = completion.matchIndex < sites.length && pathname + search + hash !== '/'
  return (whole ? whole !== href : isSite) ? 0 : 1
}
