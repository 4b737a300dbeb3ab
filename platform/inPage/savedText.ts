/** The texts in what may be JSON, a form, or nothing but a text. */
function textsIn(held: string): string[] {
  const texts = [held, ...new URLSearchParams(held).values(), ...held.split(/\r\n\r\n|\r\n--/)]
  try {
    JSON.parse(held, (_, value) => typeof value === 'string' && texts.push(value))
  } catch {
    // It is none.
  }
  return texts
}

const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, '')
const withoutTags = (html: string) => html.replace(/<[^>]*>|&#?\w+;/g, '')

/** Whether a page has put the text in what it has sent or stored. It does so alone: a text that was cut since holds it, too. */
export function holdsText(held: string, text: string): boolean {
  const wanted = lettersOf(text)
  const isWanted = (each: string) => lettersOf(each) === wanted || lettersOf(withoutTags(each)) === wanted
  return wanted !== '' && textsIn(held).some(isWanted)
}
