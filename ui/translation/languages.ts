export interface LanguageItem {
  name: string
  code: string
}

/** The engine translates between two others by way of this one. */
const PIVOT = 'en'

const languages = 'en bg ca cs da de el es et fi fr hr id it nl pl pt ro sl sv tr'.split(' ')

/** The languages that a page can be translated into: first the user's own and English, then the others. */
export function listLanguages(
  preferred: readonly string[],
  namedIn: string,
): [LanguageItem[], LanguageItem[]] {
  const names = new Intl.DisplayNames(namedIn, { type: 'language' })
  const toItem = (code: string) => ({ name: names.of(code) ?? code, code })
  const own = preferred.map(tag => tag.split('-', 1)[0])
  const top = new Set([...languages.filter(code => own.includes(code)), PIVOT])
  return [[...top].map(toItem), languages.filter(code => !top.has(code)).map(toItem)]
}
