import { LOCAL_HOSTS } from '../util/serviceAddress.ts'

/** Logins are kept under the host name without one leading "www.". */
export const domainOf = (hostname: string): string => hostname.replace(/^www\./, '')

/** "host:8443" names a port, not a scheme. */
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:(?!\d+(?:[/?#]|$))/i

/** An address as password managers store them, often without a scheme. Only those of the web count. */
function webAddress(address: unknown): URL | undefined {
  if (typeof address !== 'string') return undefined
  const text = address.trim()
  const whole = HAS_SCHEME.test(text) ? text : `https://${text}`
  return /^https?:\/\//i.test(whole) && URL.canParse(whole) ? new URL(whole) : undefined
}

export const domainOfAddress = (address: unknown): string | undefined =>
  domainOf(webAddress(address)?.hostname ?? '') || undefined

/** Under which our own manager keeps the logins of an address. On this computer each port is another program's. */
export function placeOfLogins(address: unknown): string | undefined {
  const url = webAddress(address)
  return url && (LOCAL_HOSTS.includes(url.hostname) ? url.host : domainOf(url.hostname))
}

/**
 * The host whose logins a document may have. An address is not enough: a sandboxed frame and an error page wear that
 * of a site without being it.
 */
export function hostOfDocument(address: string, origin: string): string | undefined {
  if (!/^https?:/.test(address) || !URL.canParse(address)) return undefined
  const url = new URL(address)
  return url.origin === origin ? url.hostname : undefined
}
