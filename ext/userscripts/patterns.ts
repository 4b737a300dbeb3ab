type Options = Partial<Record<string, string[]>>

const DEFAULT_PORTS: Partial<Record<string, string>> = { 'http:': '80', 'https:': '443' }

/** Whether the pieces between the stars of a pattern stand in a text, in their order. */
function contains(text: string, pattern: string): boolean {
  let from = 0
  return pattern.split('*').every(piece => {
    const at = text.indexOf(piece, from)
    from = at + piece.length
    return at >= 0
  })
}

/** The same from the first character to the last. No part of an address holds a line feed. */
const fits = (text: string, pattern: string) => contains(`\n${text}\n`, `\n${pattern}\n`)

/**
 * A pattern may stand anywhere in an address. But a scheme and host that it names must be the address's own: else any
 * site could have a script run, and watch it, by carrying the other's name in its query.
 */
export function urlMatchesPattern(url: string, pattern: string): boolean {
  const [, scheme, host = '', port] = /^(.*?):\/\/([^/?#]*?)(?::([\d*]+))?(?:[/?#]|$)/.exec(pattern) ?? []
  if (scheme === undefined) return contains(url, pattern)
  if (!URL.canParse(url)) return false

  const address = new URL(url)
  const { protocol, hostname, pathname, search, hash } = address
  const ownPort = address.port || (DEFAULT_PORTS[protocol] ?? '')
  const isOwn = fits(protocol, `${scheme || '*'}:`) && fits(hostname, host) && fits(ownPort, port ?? '*')
  return (
    isOwn &&
    contains(`${protocol}//${hostname}${port ? `:${ownPort}` : ''}${pathname}${search}${hash}`, pattern)
  )
}

/** Whether a script's header names an address; one that names none means all. */
export function appliesTo({ match = [], include = [], exclude = [] }: Options, url: string): boolean {
  const matches = (pattern: string) => urlMatchesPattern(url, pattern)
  const patterns = [...match, ...include]
  return (patterns.length === 0 || patterns.some(matches)) && !exclude.some(matches)
}
