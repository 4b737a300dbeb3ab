/** A viewer is a page of the browser's own that shows the document which its `url` parameter names. */
export const READER = 'zuli://app/reader/index.html'
export const PDF_VIEWER = 'zuli://app/pages/pdfViewer/index.html'

/**
 * The reader counts as secure, and the engine gives such a page no picture from an http address. It gets one from
 * here, with that address as the parameter `url`.
 */
export const PLAIN_PICTURE = '/reader/picture'

export const viewerAddress = (viewer: string, url: string): string =>
  `${viewer}?url=${encodeURIComponent(url)}`

/** No server has such a name. The browser's own pages and the local files lie under it. */
const isReserved = ({ hostname }: URL) => /\.invalid\.*$/.test(hostname)

const hasScheme = (url: string, schemes: readonly string[]) =>
  URL.canParse(url) && schemes.includes(new URL(url).protocol) && !isReserved(new URL(url))

/** Whether a viewer may show what lies at an address. */
export const isViewable = (url: string): boolean => hasScheme(url, ['http:', 'https:', 'file:'])

/** Whether a document may link there. It is a stranger's, and its links are followed with a viewer's rights. */
export const isOuterLink = (url: string): boolean => hasScheme(url, ['http:', 'https:', 'mailto:'])

/** The document that a viewer's query names, if it may be shown. */
export function shownAddress(query: string): URL | undefined {
  const url = new URLSearchParams(query).get('url') ?? ''
  return isViewable(url) ? new URL(url) : undefined
}

/** The same for the whole address of a page, which may be any. */
export const documentOfViewer = (pageURL: string): URL | undefined =>
  [READER, PDF_VIEWER].some(viewer => pageURL.startsWith(`${viewer}?`))
    ? shownAddress(new URL(pageURL).search)
    : undefined
