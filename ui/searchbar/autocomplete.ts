import { withoutWww } from '../../ext/addresses.ts'
import { urlParser } from '../util/urlParser.ts'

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
 * for the address, 0 when it stands only for the front page of its site, and -1 when nothing was completed.
 */
export function autocompleteURL(input: HTMLInputElement, address: string): 1 | 0 | -1 {
  const url = URL.parse(address)
  if (!url) return -1
  const { protocol, host, pathname, search, hash, href } = url
  const siteAddress = (name: string) => URL.parse(`${protocol}//${name}`)?.href
  const bareHost = withoutWww(host)
  // The browser's own pages have names like ordinary words, which are typed to be searched.
  const sites: Candidate[] = /^https?:$/.test(protocol)
    ? [host, bareHost].map(name => [name, siteAddress(name)])
    : []

  // An address that is typed in whole is meant as it is. That page need not be in the history.
  const typed = urlParser.basicURL(typedText(input)).toLowerCase()
  const isWhole = [host, host + pathname].some(
    whole => urlParser.basicURL(`${protocol}//${whole}`).toLowerCase() === typed,
  )
  const isLonger = urlParser.basicURL(address).toLowerCase() !== typed
  const pages: Candidate[] = [
    [urlParser.basicURL(address), href],
    [address, href],
  ]

  const completion = autocomplete(input, isWhole && isLonger ? sites : [...sites, ...pages])
  if (!completion.valid) return -1
  return completion.matchIndex < sites.length && pathname + search + hash !== '/' ? 0 : 1
}
