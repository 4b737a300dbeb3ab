import { domainToASCII } from 'node:url'

/** What a user sets: an automatic configuration, else rules, else nothing (direct connections). */
export interface ProxySettings {
  /** The address of a PAC file. */
  pacScript?: string
  /**
   * One proxy for everything ("localhost:8080", "socks5://host"), or one for each kind of address
   * ("http=foo:80;https=bar:80;socks=baz").
   */
  proxyRules?: string
  /** Hosts and ranges that are reached directly, separated by commas. */
  proxyBypassRules?: string
}

type ProxyServer = { scheme: string; host: string; port: number }

/** As the engine's extensions set it. */
export type EngineProxy =
  | { mode: 'direct' }
  | { mode: 'pac_script'; pacScript: { url: string } }
  | { mode: 'fixed_servers'; rules: { [use: string]: ProxyServer | string[] } }

const USUAL_PORTS = new Map([
  ['http', 80],
  ['https', 443],
  ['quic', 443],
  ['socks4', 1080],
  ['socks5', 1080],
])

/** What each kind of address is called in the rules, and where the engine wants its proxy. */
const USES = new Map([
  ['http', 'proxyForHttp'],
  ['https', 'proxyForHttps'],
  ['socks', 'fallbackProxy'],
])

/** The engine takes no other letters. Nothing for a name that can't be written so. */
const toAscii = (name: string) => (/^[ -~]*$/.test(name) ? name : domainToASCII(name))

/** Rules that name no usable server must not send the user's requests past the proxy: they go nowhere. */
const NOWHERE: ProxyServer = { scheme: 'http', host: 'unusable-proxy.invalid', port: 80 }

/** Nothing for a direct connection. The engine takes one server for each use: of a list it is the first. */
function parseServer(list: string, usualScheme: string): ProxyServer | undefined {
  const first = list.split(',', 1)[0]!.trim()
  if (first === 'direct://') return undefined
  const parts = /^(?:(\w+):\/\/)?(\[[\da-f:.]+\]|[^\s:/@[\]]+)(?::(\d{1,5}))?\/?$/i.exec(first)
  if (!parts) return NOWHERE
  const named = (parts[1] ?? usualScheme).toLowerCase()
  const scheme = named === 'socks' ? 'socks5' : named
  const host = toAscii(parts[2]!)
  const usualPort = USUAL_PORTS.get(scheme)
  const port = Number(parts[3] ?? usualPort)
  return usualPort && host && port <= 65535 ? { scheme, host, port } : NOWHERE
}

function parseRules(text: string): Record<string, ProxyServer> {
  const rules = text.split(';').filter(rule => rule.trim())
  const servers: Record<string, ProxyServer> = {}
  for (const rule of rules) {
    const [, kind, list] = /^\s*(\w+)\s*=(.*)$/.exec(rule) ?? []
    const use = kind === undefined ? 'singleProxy' : USES.get(kind.toLowerCase())
    // Kinds of address that the engine does not load, such as "ftp".
    if (!use) continue
    const server = parseServer(list ?? rule, use === 'fallbackProxy' ? 'socks4' : 'http')
    if (use === 'singleProxy') return server ? { singleProxy: server } : {}
    if (server) servers[use] = server
  }
  return servers
}

export function toEngineProxy({
  pacScript = '',
  proxyRules = '',
  proxyBypassRules = '',
}: ProxySettings): EngineProxy {
  if (URL.canParse(pacScript)) return { mode: 'pac_script', pacScript: { url: new URL(pacScript).href } }
  const servers = parseRules(proxyRules)
  if (Object.keys(servers).length === 0) return { mode: 'direct' }
  const bypassList = proxyBypassRules
    .split(/[,;]/)
    .map(rule => toAscii(rule.trim()))
    // This one would send the loopback through the proxy, and the windows' interface comes from there.
    .filter(rule => rule && rule !== '<-loopback>')
  return { mode: 'fixed_servers', rules: { ...servers, bypassList } }
}
