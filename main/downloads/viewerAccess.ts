const VIEWERS = ['/pages/pdfViewer/', '/reader/']
const REDIRECT_LIFE = 10_000

/** The oldest first. */
let redirectCache: { from: string; to: string; expiry: number }[] = []

const recentRedirects = () => redirectCache.filter(({ expiry }) => expiry >= Date.now())

/** Whoever loads for a viewer page tells of each redirect on the way. */
export function noteRedirect(from: string, to: string): void {
  redirectCache = [...recentRedirects(), { from, to, expiry: Date.now() + REDIRECT_LIFE }]
}

/** The PDF viewer and the reader may read the address that they show, and where that redirects: nothing else. */
export function isAccessAllowedFromContentPage(requestURL: string, pageURL: string): boolean {
  if (!URL.canParse(pageURL)) return false
  const { protocol, host, pathname, searchParams } = new URL(pageURL)
  if (protocol !== 'zuli:' || host !== 'app' || !VIEWERS.some(path => pathname.startsWith(path))) return false
  const shown = searchParams.get('url')
  const redirects = recentRedirects()
  const tested = new Set<string>()
  for (let url: string | undefined = requestURL; url !== undefined && !tested.has(url); ) {
    if (url === shown) return true
    tested.add(url)
    url = redirects.find(({ to }) => to === url)?.from
  }
  return false
}
