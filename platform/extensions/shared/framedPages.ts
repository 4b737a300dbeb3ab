/**
 * The engine shows no page of an extension inside a site. There such a page comes from a host of its own, which resolves
 * nowhere: so it has an origin, and a process, that it shares with no site and with no other extension.
 */
const FRAMED = /^https:\/\/([a-p]{32})\.invalid(?=\/|$)/

export const toFramedAddress = (url: string): string =>
  url.replace(/^chrome-extension:\/\/([a-p]{32})(?=\/|$)/, 'https://$1.invalid')

export const fromFramedAddress = (url: string): string => url.replace(FRAMED, 'chrome-extension://$1')

export const isFramedAddress = (url: string): boolean => FRAMED.test(url)
