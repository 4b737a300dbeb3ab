import { stemmer } from 'stemmer'

const MAX_TOKENS = 20_000
const MAX_TOKEN_LENGTH = 100
const MAX_REMEMBERED_WORDS = 50_000

const stopWords = new Set(
  `a able about across after all almost also am among an and any are as at be because been but by can cannot could
  dear did do does either else ever every for from get got had has have he her hers him his how however i if in into
  is it its just least let like likely may me might most must my neither no nor not of off often on only or other our
  own rather said say says she should since so some than that the their them then there these they this tis to too
  twas us wants was we were what when where which while who whom why will with would yet you your`.split(
    /\s+/,
  ),
)

const wordsRegex = /(?:\p{L}|[\u0300-\u036f])+/gu
const marksRegex = /[\u0300-\u036f]/g
const nonLettersRegex = /\P{L}/gu

/** Pages repeat their words, and stemming is the slow part: each word's result is kept. */
function remember(compute: (word: string) => string): (word: string) => string {
  const known = new Map<string, string>()
  return word => {
    let result = known.get(word)
    if (result === undefined) {
      // A word cut out of a text keeps the whole text in memory; a copy does not.
      const copy = Buffer.from(word).toString()
      result = compute(copy)
      if (known.size === MAX_REMEMBERED_WORDS) known.clear()
      known.set(copy, result)
    }
    return result
  }
}

/** The token of a word in lower case; empty when the word says nothing about a page. */
const tokenOf = remember(word => {
  const letters = word.normalize('NFD').replace(marksRegex, '')
  return stopWords.has(letters) || letters.length > MAX_TOKEN_LENGTH ? '' : stemmer(letters)
})

/** The stems of a text's words, in their order, as page texts are indexed by them. */
export function tokenize(text: string): string[] {
  const words = text.toLowerCase().replaceAll("'", '').normalize('NFC').match(wordsRegex) ?? []
  const tokens: string[] = []
  for (const word of words) {
    const token = tokenOf(word)
    if (token === '') continue
    tokens.push(token)
    if (tokens.length === MAX_TOKENS) break
  }
  return tokens
}

/** The form in which a word of a page and a word of a query are compared for a snippet; empty without a letter. */
export const matchForm = remember(word => stemmer(word.toLowerCase().replace(nonLettersRegex, '')))
