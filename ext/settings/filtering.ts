import { hostOf, withoutWww } from '../addresses.ts'
import { isSameOriginHost } from '../blocklistEngine/hosts.ts'

/** The setting `filtering`. */
export type FilteringSettings = {
  /** The lists judge no request (0), those to other sites (1) or all (2). */
  blockingLevel: 0 | 1 | 2
  /** Kinds of request that are never sent, such as "script" and "image". */
  contentTypes: string[]
  /** The sites whose pages are left alone, by their hosts; "*.shop.example" is that host with all below it. */
  exceptionDomains: string[]
}

const defaultFilteringSettings: FilteringSettings = {
  blockingLevel: 1,
  contentTypes: [],
  exceptionDomains: [],
}

const texts = (list: unknown) =>
  Array.isArray(list) ? list.filter(entry => typeof entry === 'string') : undefined

/** The older form says only whether anything is blocked. */
export const hasOlderForm = (stored: unknown): boolean => typeof Object(stored).trackers === 'boolean'

/** What is missing, or of the wrong kind, has its default. */
export function readFiltering(stored: unknown): FilteringSettings {
  const { trackers, blockingLevel, contentTypes, exceptionDomains }: Record<string, unknown> = Object(stored)
  const level = hasOlderForm(stored) ? (trackers ? 2 : 0) : blockingLevel
  return {
    blockingLevel: level === 0 || level === 1 || level === 2 ? level : defaultFilteringSettings.blockingLevel,
    contentTypes: texts(contentTypes) ?? defaultFilteringSettings.contentTypes,
    exceptionDomains: texts(exceptionDomains) ?? defaultFilteringSettings.exceptionDomains,
  }
}

const WITH_SUBDOMAINS = '*.'

/** Of an address that was pasted whole, only its host counts, as of "||shop.example^", which is a rule of a list. */
function hostIn(typed: string): string | undefined {
  const [, start, rest = ''] = /^(?:[a-z*]+:\/\/)?(\|\||\*\.?|\.)?([^^]*)/i.exec(typed) ?? []
  const host = hostOf(`http://${rest}`).replace(/\.$/, '')
  // The engine escapes what no host has, such as another "*".
  if (host === '' || /[*%]/.test(host)) return undefined
  return start ? WITH_SUBDOMAINS + host : host
}

/** In the path of an address that was pasted whole, commas and semicolons separate nothing. */
const HAS_PATH = /:\/\/[^,;]+[/?#][^,;]/

/** The hosts in a typed list, as pages name theirs. */
export const hostsIn = (text: string): string[] =>
  text
    .split(/[\s"'\u2018-\u201f]+|[,;](?=[a-z]+:\/\/)/i)
    .flatMap(part => (HAS_PATH.test(part) ? part : part.split(/[,;]/)))
    .flatMap(typed => hostIn(typed) ?? [])

/** Whether an entry of `exceptionDomains` is about a page's host. */
export const coversHost = (listed: string, host: string): boolean =>
  listed.startsWith(WITH_SUBDOMAINS)
    ? isSameOriginHost(listed.slice(WITH_SUBDOMAINS.length).toLowerCase(), host.toLowerCase())
    : withoutWww(listed).toLowerCase() === withoutWww(host).toLowerCase()

export const requestDomainIsException = ({ exceptionDomains }: FilteringSettings, host: string): boolean =>
  exceptionDomains.some(listed => coversHost(listed, host))
