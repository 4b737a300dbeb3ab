/** Takes what looks secret out of addresses and leaves their shape. Too much is better than too little. */

const REDACTED = 'REDACTED'
/** Secret as a whole word of a name. */
const SECRET_WORDS = new Set('key sig sid code auth otp pass pwd hash pin sign ticket'.split(' '))
/** Secret anywhere in a name. */
const SECRET_PARTS =
  /token|secret|passw|credential|session|jwt|nonce|csrf|xsrf|signature|apikey|privatekey|authoriz|saml|bearer|refresh/

const OPAQUE = [
  /^[\da-f]{32,}$/i,
  /^eyJ[\w-]{8,}\.[\w-]+(\.[\w-]*)?$/,
  /^(?=.*[a-z])(?=.*[A-Z])(?=.*\d)[\w-]{24,}$/,
]
const PARTS = /^(?:((?:[a-z][a-z\d+.-]*:)?\/\/)(?:[^/?#]*@)?([^/?#]*))?([^?#]*)(?:\?([^#]*))?(?:#(.*))?$/is
/** A closing bracket ends an address only when none was opened in it. */
const IN_TEXT = /\b(?:https?|wss?|file):\/\/(?:\[[^\s'"<>`)[\]]*\]|[^\s'"<>`)\]])*/gi

function decoded(text: string): string {
  try {
    return text.includes('%') ? decodeURIComponent(text) : text
  } catch {
    return text
  }
}

function secretName(name: string): boolean {
  const words = decoded(name.replaceAll('+', ' '))
    .trim()
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .replace(/^x-(amz|goog)-/, '')
    .split(/[^a-z\d]+/)
  return words.some(word => SECRET_WORDS.has(word)) || SECRET_PARTS.test(words.join(''))
}

function redactPair(pair: string): string {
  const name = pair.slice(0, Math.max(0, pair.indexOf('=')))
  return name && secretName(name) ? `${name}=${REDACTED}` : pair
}

const redactPairs = (part: string) => part.split('&').map(redactPair).join('&')
const opaqueSegment = (segment: string) =>
  segment.length > 12 && OPAQUE.some(form => form.test(decoded(segment)))

function redactSegment(segment: string): string {
  const [head = '', ...parameters] = segment.split(';')
  return [opaqueSegment(head) ? REDACTED : head, ...parameters.map(redactPair)].join(';')
}

const redactPath = (path: string) => path.split('/').map(redactSegment).join('/')

/** The route of a single-page application, or the answer of a sign-in. */
function redactFragment(fragment: string): string {
  const mark = fragment.indexOf('?')
  if (mark >= 0) return `${redactPath(fragment.slice(0, mark))}?${redactPairs(fragment.slice(mark + 1))}`
  return fragment.includes('=') ? redactPairs(fragment) : redactPath(fragment)
}

/** Also for a relative address. A user's name and password are dropped. */
export function redactUrl(address: string): string {
  const [, scheme = '', host = '', path = '', query, fragment] = PARTS.exec(address)!
  const after = (mark: string, part: string | undefined, redact: (part: string) => string) =>
    part === undefined ? '' : mark + redact(part)
  return (
    scheme + host + redactPath(path) + after('?', query, redactPairs) + after('#', fragment, redactFragment)
  )
}

export const redactText = (text: string): string => text.replace(IN_TEXT, redactUrl)
