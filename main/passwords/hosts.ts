/** Logins are kept under the host name without one leading "www.". */
export const domainOf = (hostname: string): string => hostname.replace(/^www\./, '')

/** "host:8443" names a port, not a scheme. */
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:(?!\d+(?:[/?#]|$))/i

/** The domain of an address as password managers store them, often without a scheme. Only web addresses have one. */
export function domainOfAddress(address: unknown): string | undefined {
  if (typeof address !== 'string') return undefined
  const text = address.trim()
  const whole = HAS_SCHEME.test(text) ? text : `https://${text}`
  if (!/^https?:\/\//i.test(whole) || !URL.canParse(whole)) return undefined
  return domainOf(new URL(whole).hostname) || undefined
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
