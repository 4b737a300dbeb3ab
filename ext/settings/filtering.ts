import { withoutWww } from '../addresses.ts'

/** The setting `filtering`. */
export type FilteringSettings = {
  /** The lists judge no request (0), those to other sites (1) or all (2). */
  blockingLevel: 0 | 1 | 2
  /** Kinds of request that are never sent, such as "script" and "image". */
  contentTypes: string[]
  /** The sites whose pages are left alone. */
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

/** The hosts in a typed list, as pages name theirs. Of an address that was pasted whole, only its host counts. */
export const hostsIn = (text: string): string[] =>
  text
    .split(/[\s,;]+/)
    .filter(Boolean)
    .map(part => (/^https?:\/\//i.test(part) ? part : `http://${part}`))
    .flatMap(address => (URL.canParse(address) ? new URL(address).hostname : []))

export const isSameSite = (one: string, other: string): boolean =>
  withoutWww(one).toLowerCase() === withoutWww(other).toLowerCase()

export const requestDomainIsException = ({ exceptionDomains }: FilteringSettings, host: string): boolean =>
  exceptionDomains.some(listed => isSameSite(listed, host))
