const spacesRegex = /[+\s._/-]+/g
const marksRegex = /[\u0300-\u036f]/g

const simplify = (text: string): string =>
  text.replace(spacesRegex, ' ').normalize('NFD').replace(marksRegex, '')

/** A title or a tag as the history search compares it. */
export const searchFormatTitle = (title: string): string => simplify(title.toLowerCase())

/** An address, or a typed text, as the history search compares it. */
export function searchFormatURL(url: string): string {
  const text = url.toLowerCase()
  const query = text.indexOf('?')
  const address = query < 0 ? text : text.slice(0, query)
  // The scheme has to go before its slashes turn into spaces.
  return simplify(address.replace('http://', '').replace('https://', '').replace('www.', '')).trim()
}
