import { isSameOriginHost, isThirdPartyHost } from './hosts.ts'

/** In the order of their bits. */
const elementTypes = [
  'script',
  'image',
  'stylesheet',
  'object',
  'xmlhttprequest',
  'object-subrequest',
  'subdocument',
  'ping',
  'websocket',
  'webrtc',
  'document',
  'elemhide',
  'generichide',
  'genericblock',
  'popup',
  'other',
] as const
export type ElementType = (typeof elementTypes)[number]

const elementTypesSet = new Map<string | undefined, number>(elementTypes.map((name, bit) => [name, 1 << bit]))
const allElementTypes = 0xffff
/** A rule blocks pop-ups only when it names them. */
const defaultElementTypes = allElementTypes & ~elementTypesSet.get('popup')!

/** What follows the "$" of a rule. */
export interface FilterOptions {
  elementTypes?: number
  domains?: string[]
  skipDomains?: string[]
  thirdParty?: boolean
  notThirdParty?: boolean
}

export interface RequestContext {
  /** The host of the page that asks. */
  domain?: string
  elementType?: ElementType
}

/** These rules change an answer instead of blocking it. */
const CHANGES_ANSWER = /^(csp|rewrite)=/
const UNKNOWN_TYPES = ['media', 'font']

function parseDomains(text: string): FilterOptions {
  const entries = text.trim().split('|')
  const domains = entries.filter(entry => !entry.startsWith('~'))
  const skipDomains = entries.filter(entry => entry.startsWith('~')).map(entry => entry.slice(1))
  return { ...(domains.length > 0 && { domains }), ...(skipDomains.length > 0 && { skipDomains }) }
}

/** Nothing when no option is known; "unusable" when the known ones alone would block what the rule never meant. */
export function parseOptions(text: string): FilterOptions | 'unusable' | undefined {
  const names = text.split(',')
  if (names.some(name => CHANGES_ANSWER.test(name))) return 'unusable'
  if (names.some(name => UNKNOWN_TYPES.includes(name)) && !names.some(name => elementTypesSet.has(name))) {
    return 'unusable'
  }
  const options: FilterOptions = {}
  for (const name of names) {
    const type = elementTypesSet.get(name)
    const excludedType = name.startsWith('~') && elementTypesSet.get(name.slice(1))
    if (type) options.elementTypes = (options.elementTypes ?? 0) | type
    else if (excludedType)
      options.elementTypes = (options.elementTypes ?? defaultElementTypes) & ~excludedType
    else if (name === 'third-party') options.thirdParty = true
    else if (name === '~third-party') options.notThirdParty = true
    else if (name.startsWith('domain=')) Object.assign(options, parseDomains(name.slice('domain='.length)))
  }
  return Object.keys(options).length > 0 ? options : undefined
}

export function matchOptions(
  options: FilterOptions,
  { domain, elementType }: RequestContext,
  host: string,
): boolean {
  const { domains, skipDomains, thirdParty, notThirdParty } = options
  if (((options.elementTypes || defaultElementTypes) & (elementTypesSet.get(elementType) ?? 0)) === 0)
    return false
  if (domain === undefined) return !domains && !skipDomains
  if (thirdParty && !isThirdPartyHost(domain, host)) return false
  if (notThirdParty && isThirdPartyHost(domain, host)) return false
  if (skipDomains?.some(listed => isSameOriginHost(listed, domain))) return false
  return domains?.some(listed => isSameOriginHost(listed, domain)) ?? true
}
