import { isUnlikeText } from '../../messages/tabs/passwordFields.ts'

const REDACTED = 'REDACTED'

/** A page keeps the address of a form that was sent with its fields, and so does the history after a restart. */
const PASSWORD_PARAMETER =
  /(?<=[?&#](?:pass|[^\s=&#]*passw(?:or)?d(?:\]|%5D)?)=)[^\s&#"'<>]+?(?=\)?(?:[\s&#"'<>]|$))/gi
/** "secret" in "https://ada:secret@host" */
const ADDRESS_LOGIN = /(?<=\bhttps?:\/\/[^\s/?#:@"'<>]*:)[^\s/?#"'<>]+(?=@)/gi
/** What such a parameter says where it holds no password. */
const FLAG = /^(true|false|\d)$/

/** By the passwords that pages have got, or that were saved, since the program's start. They are not kept anywhere else. */
const patterns = new Map<string, RegExp>()

const ENTITIES: Partial<Record<string, string[]>> = {
  '&': ['&amp;'],
  '<': ['&lt;'],
  '>': ['&gt;'],
  '"': ['&quot;', '&#34;'],
  "'": ['&#39;', '&#x27;'],
}

/** As patterns: each JSON around a text doubles the backslashes in it. */
const NESTED: Partial<Record<string, string>> = { '"': '\\\\+"', '\\': '\\\\+' }

/** Matches a character as it stands in text, in HTML, in an address, or in JSON, however deep that is nested. */
function written(char: string): string {
  if (/[a-z\d]/i.test(char)) return char
  const encoded = [...Buffer.from(char)].map(byte => `%${byte.toString(16).padStart(2, '0')}`).join('')
  const forms = [char, JSON.stringify(char).slice(1, -1), encoded, encoded.toUpperCase()]
  forms.push(...(ENTITIES[char] ?? []))
  if (char === ' ') forms.push('+')
  const escaped = forms.map(form => form.replace(/[^\p{L}\d]/gu, '\\$&'))
  return `(?:${[...escaped, NESTED[char] ?? []].flat().join('|')})`
}

export function rememberPassword(password: string): void {
  if (isUnlikeText(password) && !patterns.has(password))
    patterns.set(password, new RegExp([...password].map(written).join(''), 'g'))
}

/** For every text about pages that goes to a model. The site may have put a password into its address, or write it out. */
export function redactPasswords(text: string): string {
  const rest = text
    .replace(ADDRESS_LOGIN, REDACTED)
    .replace(PASSWORD_PARAMETER, value => (FLAG.test(value) ? value : REDACTED))
  return [...patterns.values()].reduce((left, pattern) => left.replace(pattern, REDACTED), rest)
}
