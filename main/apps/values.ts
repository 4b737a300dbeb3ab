import { isColor } from '../../ext/profiles/colors.ts'

export const ID_RE = /^[\da-f]{16}$/
export const TOKEN_RE = /^[\da-f]{32}$/

const MAX_URL = 2048

/** The address of a web page without its fragment; nothing for all else. */
export function webUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_URL || !URL.canParse(value)) return null
  const url = new URL(value)
  url.hash = ''
  return /^https?:$/.test(url.protocol) ? url.href : null
}

/** The address of the folder that a page lies in. */
export const folderOf = (address: string): string => new URL('.', address).href

/** An address as far as it decides to which app it belongs. */
export function placeOf(address: string): string {
  const { origin, pathname } = new URL(address)
  return origin + pathname
}

export function inScope(address: unknown, scope: string): boolean {
  const url = webUrl(address)
  return url !== null && placeOf(url).startsWith(placeOf(scope))
}

/** The host and the path that an app's addresses begin with. */
export function scopeLabelOf(scope: string): string {
  const { host, pathname } = new URL(scope)
  return host + (pathname === '/' ? '' : pathname)
}

export const hexColor = (value: unknown): string | null => (isColor(value) ? value.toLowerCase() : null)
