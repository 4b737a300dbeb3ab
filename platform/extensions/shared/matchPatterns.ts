const PATTERN = /^(\*|https?|wss?|ftp|chrome-extension):\/\/([^/]*)(\/.*)?$/is
const MAX_KNOWN = 5000

/** The source of a regular expression that finds just this text. */
export const literal = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** A text in which "*" stands for any run of characters, as the source of a regular expression. */
export const wildcards = (text: string): string => text.split(/\*+/).map(literal).join('.*')

function hostPart(host: string): string {
  if (host === '*') return '[^/]*'
  return host.startsWith('*.') ? `(?:[^/]*\\.)?${literal(host.slice(2))}` : literal(host.replace(/:\*$/, ''))
}

/** Nothing for a text that is no pattern, and for one of files. */
function patternToRegExp(pattern: string): RegExp | undefined {
  if (pattern === '<all_urls>') return /^(?:https?|wss?|ftp):/i
  const [, scheme, host = '', path = '/*'] = PATTERN.exec(pattern) ?? []
  if (!scheme) return undefined
  const schemes = scheme === '*' ? '(?:https?|wss?)' : scheme
  return new RegExp(`^${schemes}://${hostPart(host)}(?::\\d+)?${wildcards(path)}$`, 'i')
}

/** Every request is held against the same few patterns. */
const known = new Map<string, RegExp | undefined>()

function compiled(pattern: string): RegExp | undefined {
  if (!known.has(pattern)) {
    if (known.size >= MAX_KNOWN) known.clear()
    known.set(pattern, patternToRegExp(pattern))
  }
  return known.get(pattern)
}

function standardForm(url: string): string {
  if (!URL.canParse(url)) return url
  const address = new URL(url)
  address.username = ''
  address.password = ''
  return address.href
}

export function matches(patterns: readonly string[] | undefined, url: string): boolean {
  if (!url || !patterns?.length) return false
  const address = standardForm(url)
  return patterns.some(pattern => compiled(pattern)?.test(address))
}
