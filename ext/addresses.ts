/** Empty where there is none, as in a text that is no address. */
export const hostOf = (address: string): string => (URL.canParse(address) ? new URL(address).hostname : '')

/** The same with the port, if the address names one. */
export const hostAndPortOf = (address: string): string => (URL.canParse(address) ? new URL(address).host : '')

/** The host by which people know a site. Sub-domains other than "www" are sites of their own. */
export const withoutWww = (host: string): string => host.replace(/^www\./i, '')

/** Whether it leads to a page of the web, and not to one of the browser's or a file of this computer. */
export const isWebAddress = (url: unknown): url is string =>
  typeof url === 'string' && /^https?:\/\//i.test(url)

/** The web address that people mean by one without a scheme. Hosts that only have a number seldom speak HTTPS. */
export function withScheme(typed: string): string {
  const address = typed.trim()
  if (!address || /^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address
  return `${/^(localhost|[\d.]+|\[.*\])([:/]|$)/i.test(address) ? 'http' : 'https'}://${address}`
}

/** Such a page lies above an empty one of its tab, which would pass for it in a picture or a text. */
export const isExtensionAddress = (url: string): boolean => url.startsWith('chrome-extension:')

/** "https://ada:secret@host/" without Ada and her secret. */
export const withoutLogin = (url: string): string => url.replace(/^(https?:\/\/)[^/?#]*@/i, '$1')

export const withoutFragment = (url: string): string => url.replace(/#.*/s, '')

/** Only their like may lead there: files of this computer, and pages of the browser and its extensions. */
const CLOSED = ['file', 'zuli', 'chrome', 'chrome-extension', 'devtools']

const schemeOf = (url: string): string | undefined =>
  /^(?:(?:blob|view-source):)*([a-z][a-z\d+.-]*):/i.exec(url.trim())?.[1]?.toLowerCase()

/** Whether what a page shows may be opened by a click or a drag. Without `from` it may come from anywhere. */
export function mayLeadTo(address: string, from = ''): boolean {
  const scheme = schemeOf(address)
  return !scheme || !CLOSED.includes(scheme) || scheme === schemeOf(from)
}
