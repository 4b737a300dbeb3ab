type Test = (wanted: string, address: URL, url: string) => boolean

function isFound(expression: string, text: string): boolean {
  try {
    return new RegExp(expression).test(text)
  } catch {
    return false
  }
}

function hasPort(ports: unknown, { port, protocol }: URL): boolean {
  const own = Number(port || (protocol === 'https:' ? 443 : 80))
  return [ports].flat().some(each => (Array.isArray(each) ? own >= each[0] && own <= each[1] : each === own))
}

const CONDITIONS: Record<string, Test> = {
  schemes: (wanted, { protocol }) => [wanted].flat().includes(protocol.slice(0, -1)),
  hostEquals: (wanted, { hostname }) => hostname === wanted,
  hostPrefix: (wanted, { hostname }) => hostname.startsWith(wanted),
  hostSuffix: (wanted, { hostname }) => hostname.endsWith(wanted),
  hostContains: (wanted, { hostname }) => `.${hostname}`.includes(wanted),
  pathEquals: (wanted, { pathname }) => pathname === wanted,
  pathContains: (wanted, { pathname }) => pathname.includes(wanted),
  pathPrefix: (wanted, { pathname }) => pathname.startsWith(wanted),
  pathSuffix: (wanted, { pathname }) => pathname.endsWith(wanted),
  queryContains: (wanted, { search }) => search.includes(wanted),
  urlEquals: (wanted, _, url) => url === wanted,
  urlContains: (wanted, _, url) => url.includes(wanted),
  urlPrefix: (wanted, _, url) => url.startsWith(wanted),
  urlSuffix: (wanted, _, url) => url.endsWith(wanted),
  urlMatches: (wanted, _, url) => isFound(wanted, url),
  originAndPathMatches: (wanted, { origin, pathname }) => isFound(wanted, origin + pathname),
  ports: hasPort,
}

/** Whether a `webNavigation` listener that was added with this filter hears of an address. */
export function urlFilterOk(filter: unknown, url: string): boolean {
  const entries = (filter as { url?: Record<string, string>[] } | undefined)?.url
  if (!Array.isArray(entries) || entries.length === 0) return true
  if (!URL.canParse(url)) return false
  const address = new URL(url)
  return entries.some(entry =>
    Object.entries(CONDITIONS).every(
      ([name, holds]) => entry[name] === undefined || holds(entry[name], address, url),
    ),
  )
}
