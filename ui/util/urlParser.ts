/** What typed texts and addresses mean: every module of a window asks here. */

import { withoutWww } from '../../ext/addresses.ts'
import { fillInWords } from '../../ext/searchEngines/searchEngines.ts'
import { isLocalHost, isTopSite, validateDomain } from './domains.ts'
import { searchEngine } from './searchEngine.ts'

const protocolRegex = /^[a-z][a-z\d+\-.]*:\/\//
const removeProtocolRegex = /^(?:https?|file):\/\//i
const developmentHostRegex = /^(?:localhost|(?:[a-z\d-]+\.)+(?:localhost|test|local))(?::\d+)?(?=[/?#]|$)/i

/** "ada:secret@" before a host. Such a text is an address, also where the host is unknown: no search may get it. */
const loginRegex = /^(?!(?:mailto|sips?|xmpp):)[^\s/?#:@]+:[^\s/?#]+@(?=[^\s/?#@])/i

const maxAutoUpgraded = 200

/** Addresses that were switched to HTTPS without knowing that the site serves it, oldest first. */
const autoUpgraded = new Set<string>()
/** Hosts that failed over HTTPS in this window. */
const httpOnlyHosts = new Set<string>()

const isURL = (text: string): boolean => protocolRegex.test(text) || /^(?:about|blob|chrome|data):/.test(text)
const isURLMissingProtocol = (text: string): boolean => !protocolRegex.test(text)
const isInternalURL = (url: string): boolean => url.startsWith('zuli://')

const removeProtocol = (url: string): string => (isURL(url) ? url.replace(removeProtocolRegex, '') : url)
const hasLogin = (text: string): boolean => loginRegex.test(text)
const removeLogin = (text: string): string => text.replace(loginRegex, '')
const removeTrailingSlash = (url: string): string => url.replace(/\/$/, '')

/** The host in lower case, without its port; a user name before an at sign stays. */
function getDomain(url: string): string {
  const [domain = ''] = /^(?:\[[^\]]*\]|[^/:?#]*)/.exec(removeLogin(removeProtocol(url))) ?? []
  // Chinese and Japanese keyboards type the full stop between two labels like this.
  return domain.toLowerCase().replaceAll('。', '.')
}

const normalize = (url: string): string => (URL.canParse(url) ? new URL(url).href : url)

function markUpgraded(url: string): string {
  autoUpgraded.add(normalize(url))
  if (autoUpgraded.size > maxAutoUpgraded) {
    const [oldest = ''] = autoUpgraded
    autoUpgraded.delete(oldest)
  }
  return url
}

/** A page has come: its address shows what its site speaks, if that was a guess. */
function learnScheme(url: string): void {
  const host = getDomain(url)
  const guesses = [...autoUpgraded].filter(guess => getDomain(guess) === host)
  for (const guess of guesses) autoUpgraded.delete(guess)
  if (guesses.length > 0 && url.startsWith('http:')) httpOnlyHosts.add(host)
}

/** Whether an address names HTTPS only because we have put it there. */
const isGuess = (address: string): boolean =>
  autoUpgraded.has(normalize(address.replace(/^view-source:/, '')))

const isHTTPSUpgreadable = (url: string): boolean => isTopSite(getDomain(url))

function upgradeToHTTPS(textWithoutScheme: string): string {
  const host = getDomain(textWithoutScheme)
  if (isLocalHost(host) || httpOnlyHosts.has(host)) return `http://${textWithoutScheme}`

  const upgraded = `https://${textWithoutScheme}`
  return isHTTPSUpgreadable(textWithoutScheme) ? upgraded : markUpgraded(upgraded)
}

/** "zuli://settings" stands for the page in the folder of that name. */
function expandInternalURL(text: string): string {
  const [address = '', fragment] = text.split('#')
  const [page = '', query] = address.split('?')
  const [name, ...file] = page.replace(/zuli:(?:\/\/)?/g, '').split('/')
  const path = file[0] ? file.join('/') : 'index.html'
  return `zuli://app/pages/${name}/${path}${query ? `?${query}` : ''}${fragment ? `#${fragment}` : ''}`
}

const HOST_WITH_SPACE = /^[^/?#]*\s/

const isDevelopmentAddress = (text: string): boolean =>
  isURLMissingProtocol(text) && !HOST_WITH_SPACE.test(text) && developmentHostRegex.test(removeLogin(text))

const isDomainAddress = (text: string): boolean =>
  isURLMissingProtocol(text) &&
  !HOST_WITH_SPACE.test(text) &&
  (hasLogin(text) || validateDomain(getDomain(text))) &&
  URL.canParse(`http://${text}`)

interface AddressRule {
  takes(text: string): boolean
  address(text: string): string
}

/** The first rule that takes a text decides its address. A text that none takes is a search. */
const addressRules: readonly AddressRule[] = [
  {
    takes: text => text.startsWith('view-source:'),
    address: text => `view-source:${parse(text.slice('view-source:'.length))}`,
  },
  {
    takes: text => text.startsWith('zuli:') && !text.startsWith('zuli://app/'),
    address: expandInternalURL,
  },
  {
    takes: text => text.startsWith('http://'),
    address: text => upgradeToHTTPS(text.slice('http://'.length)),
  },
  { takes: isURL, address: text => text },
  { takes: isDevelopmentAddress, address: text => `http://${text}` },
  { takes: isDomainAddress, address: upgradeToHTTPS },
]

const ruleFor = (text: string): AddressRule | undefined => addressRules.find(rule => rule.takes(text))

/** The address to load for a typed text. */
function parse(typed: string): string {
  const text = typed.trim()
  if (text === '') return 'about:blank'
  return ruleFor(text)?.address(text) ?? fillInWords(searchEngine.getCurrent().searchURL, text)
}

/** Whether a typed text is an address rather than a search. */
const isPossibleURL = (typed: string): boolean => ruleFor(typed.trim()) !== undefined

/** Terminals and mails break a long address into lines, and a field would put a space at each break. */
function joinLines(text: string): string {
  const lines = text.trim().split(/\s*[\r\n]\s*/)
  const begins = (line: string) => isPossibleURL(line) && line.includes('/')
  const isOneAddress = lines.findLastIndex(begins) === 0 && !lines.some(line => /\s/.test(line))
  return isOneAddress ? lines.join('') : text
}

/** A short form to show and to compare. */
const basicURL = (url: string): string => withoutWww(removeProtocol(removeTrailingSlash(url)))

/** Host and path alone. */
function prettyURL(url: string): string {
  if (!URL.canParse(url)) return url
  const { hostname, pathname } = new URL(url)
  return withoutWww(removeTrailingSlash(hostname + pathname))
}

/** The address that a page really shows: the page in a viewer, or the short form of a page of the browser's own. */
function getSourceURL(url: string): string {
  if (!isInternalURL(url) || !URL.canParse(url)) return url
  const { pathname, search, searchParams } = new URL(url)

  const shownPage = searchParams.get('url')
  if (shownPage) return getSourceURL(shownPage)

  const name = /\/pages\/([a-z]+)\//i.exec(pathname)?.[1]
  return name ? `zuli://${name}${search}` : url
}

/** Without the part that marks a passage of the page, so that two addresses of one page are equal. */
function removeTextFragment(url: string): string {
  if (!URL.canParse(url)) return url
  const page = new URL(url)
  if (!page.hash.startsWith('#:~:text=')) return url
  page.hash = ''
  return page.href
}

export const urlParser = {
  isURL,
  isPossibleURL,
  joinLines,
  autoUpgraded,
  httpOnlyHosts,
  normalize,
  markUpgraded,
  learnScheme,
  isGuess,
  parse,
  basicURL,
  prettyURL,
  isInternalURL,
  getSourceURL,
  getDomain,
  removeTextFragment,
}
