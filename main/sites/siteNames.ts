import { originOf } from '../../messages/sites/siteData.ts'

export const cleanHost = (host = ''): string => host.replace(/^\.|\.$/g, '').toLowerCase()

export const validSite = (site: unknown): site is string =>
  typeof site === 'string' && /^[a-z\d.\-_[\]:]{1,253}$/.test(site)

/** An IP address or a name of one label, neither of which has sub-domains. */
export const isOwnSite = (host: string): boolean => /^[\d.]+$|:|^\[/.test(host) || !host.includes('.')

export const originsForHosts = (hosts: string[]): string[] =>
  hosts
    .map(cleanHost)
    .filter(validSite)
    .flatMap(host => [originOf(`http://${host}`), originOf(`https://${host}`)])
    .filter(origin => origin !== null)
