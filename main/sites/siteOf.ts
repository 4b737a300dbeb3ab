import { isPublicSuffix } from '../../ext/publicSuffixes/publicSuffixes.ts'
import { cleanHost, isOwnSite } from './siteNames.ts'

/** The registrable domain of a host, under which its cookies and storage are listed and deleted. */
export function siteOf(name: string): string {
  const host = cleanHost(name)
  if (isOwnSite(host)) return host
  const labels = host.split('.')
  const first = labels.findIndex((_, index) => isPublicSuffix(`.${labels.slice(index + 1).join('.')}`))
  return labels.slice(first === -1 ? -2 : first).join('.')
}

/** That of an address; a page that another one has written has none. */
export const siteAt = (url: string): string => siteOf(URL.canParse(url) ? new URL(url).hostname : '')
