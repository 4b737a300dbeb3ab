export const VIEW_SOURCE = 'view-source:'

export const withoutViewSource = (url: string): string =>
  url.startsWith(VIEW_SOURCE) ? url.slice(VIEW_SOURCE.length) : url

export const withoutFragment = (url: string): string => url.replace(/#.*/s, '')

/** Schemes that the browser knows, though it may refuse them. */
const OWN_SCHEMES = new Set([
  ...['http:', 'https:', 'file:', 'zuli:', 'about:', 'data:', 'blob:', 'javascript:'],
  ...['chrome:', 'chrome-extension:', VIEW_SOURCE],
])

/** The engine would run such an "address" in the page shown, whoever that belongs to. */
export function isScript(url: string): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, href } = new URL(url)
  if (protocol === VIEW_SOURCE) return isScript(href.slice(VIEW_SOURCE.length))
  return protocol === 'javascript:'
}

/** Whether an address is for another program, such as `mailto:`. */
export const isForOtherProgram = (url: string): boolean =>
  URL.canParse(url) && !OWN_SCHEMES.has(new URL(url).protocol)
