/** Which host names a typed text can mean, and which of them are reached over plain HTTP. */

import { hostOf, withoutWww } from '../../ext/addresses.ts'
import httpsTopSites from '../../ext/httpsUpgrade/httpsTopSites.json' with { type: 'json' }
import { hasPublicSuffix } from '../../ext/publicSuffixes/publicSuffixes.ts'
import { startRecord } from './ipc.ts'

const validIP4Regex = /^\d{1,3}(?:\.\d{1,3}){3}$/
/** The name at the start of a text or, when none starts there, after an at sign. */
const validDomainRegex = /^(?!-)(?:.*@)??([a-z\d\-._]+[a-z\d]|\[[:a-f\d]+\])/i
const unicodeRegex = /[\u0100-\uffff]/

const hosts = new Set(startRecord.knownHosts)
const topSites = new Set(httpsTopSites)

function toASCII(domain: string): string {
  const ascii = hostOf(`http://${domain}`) || domain
  // The wide digits of an input method would turn into an IP address.
  return validIP4Regex.test(ascii) ? domain : ascii
}

/** Whether a text names a host that can be looked up on the Internet, in the hosts file or by its number. */
export function validateDomain(domain: string): boolean {
  const name = validDomainRegex.exec(unicodeRegex.test(domain) ? toASCII(domain) : domain)?.[1]
  if (!name || name.length > 255) return false
  return validIP4Regex.test(name) || name.startsWith('[') || hosts.has(name) || hasPublicSuffix(name)
}

/** Hosts of this computer and its network, which rarely have a certificate. */
export function isLocalHost(host: string): boolean {
  const name = host
    .toLowerCase()
    .replace(/:\d+$/, '')
    .replace(/^\[|\]$/g, '')
  return (
    !name.includes('.') || /\.(?:localhost|local|test|internal)$/.test(name) || /^\d+(?:\.\d+){3}$/.test(name)
  )
}

export const isTopSite = (domain: string): boolean => topSites.has(withoutWww(domain))
