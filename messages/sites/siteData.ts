import { fromWindow, type Outcome } from '../define.ts'
import type { Decisions, Defaults, PermissionKey, Setting } from './permissions.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR

/** How far back browsing data is cleared, in ms; 0 has no bound. */
export const RANGES = { hour: HOUR, day: DAY, week: 7 * DAY, month: 28 * DAY, all: 0 }
export type Range = keyof typeof RANGES

export const startOf = (range: Range): number => RANGES[range] && Date.now() - RANGES[range]

/** So many origins may be named as ones that might have stored something. */
export const MAX_CANDIDATES = 2000

const MAX_URL = 2048

/** The origin of a web address; a source view counts as the page that it shows. */
export function originOf(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_URL) return null
  const address = value.replace(/^view-source:/, '')
  if (!URL.canParse(address)) return null
  const { protocol, origin } = new URL(address)
  return protocol === 'http:' || protocol === 'https:' ? origin : null
}

interface Vocabulary {
  keys: readonly PermissionKey[]
  defaults: Defaults
}

export interface PermissionList extends Vocabulary {
  sites: { origin: string; perms: Decisions }[]
}

export interface SiteInfo extends Vocabulary {
  origin: string
  host: string
  /** The registrable domain. */
  site: string
  secure: boolean
  private: boolean
  cookies: number
  /** Null in a private tab. */
  perms: Decisions | null
}

export interface CookieSite {
  site: string
  cookies: number
  /** Null when none of its origins could be measured. */
  bytes: number | null
  origins: string[]
}

export interface CookieSites {
  sites: CookieSite[]
  storageMeasured: boolean
}

/** A cookie without its value. */
export interface CookieDescription {
  name: string
  domain: string
  path: string
  /** In ms; null for one that ends with the browser. */
  expires: number | null
  secure: boolean
  httpOnly: boolean
  sameSite: string
}

export interface ClearOptions {
  range: Range
  cookies: boolean
  cache: boolean
  permissions: boolean
}

/** Each part only when it was asked for. */
export interface Cleared {
  range: Range
  since: number
  cookies?: { removed: number; allTime: true }
  cache?: { cleared: true; allTime: true }
  permissions?: { removed: number }
}

export const siteDataMessages = {
  'site:permissions': fromWindow<void, Outcome<PermissionList>>(),
  'site:setPermission': fromWindow<
    { origin: string; key: PermissionKey; setting: Setting | 'default' },
    Outcome<PermissionList>
  >(),
  'site:resetPermissions': fromWindow<string, Outcome<PermissionList>>(),
  /** By the tab's id, as is the next. */
  'site:info': fromWindow<string, Outcome<SiteInfo | { origin: null; private: boolean }>>(),
  'site:clearForTab': fromWindow<string, Outcome<{ site: string; cookies: number; private: boolean }>>(),
  /** Takes origins that may have stored something without setting a cookie. */
  'site:cookieSites': fromWindow<string[], Outcome<CookieSites>>(),
  'site:cookieDetails': fromWindow<string, Outcome<{ site: string; cookies: CookieDescription[] }>>(),
  'site:deleteSite': fromWindow<
    { site: string; origins?: string[] },
    Outcome<{ site: string; cookies: number }>
  >(),
  'site:deleteAllSites': fromWindow<void, Outcome<{ cookies: number }>>(),
  'site:clearBrowsingData': fromWindow<ClearOptions, Outcome<Cleared>>(),
  'parity:emptyCacheAndReload': fromWindow<string, Outcome<{ origin: string | null; cleared: boolean }>>(),
}
