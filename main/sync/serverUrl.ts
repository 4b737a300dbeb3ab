import { DEFAULT_SYNC_SERVER } from '../../messages/sync.ts'

const LOCAL_HOSTS = ['127.0.0.1', 'localhost']

/** The origin of a server that may get a password; null for any other text. */
export function checkServerUrl(text: unknown): string | null {
  if (typeof text !== 'string' || !URL.canParse(text)) return null
  const { protocol, hostname, username, password, pathname, search, hash, origin } = new URL(text)
  const isSafe = protocol === 'https:' || (protocol === 'http:' && LOCAL_HOSTS.includes(hostname))
  return isSafe && !username && !password && pathname === '/' && !search && !hash ? origin : null
}

/** The server of whoever has set none. */
export const defaultServerUrl = (): string =>
  checkServerUrl(process.env.CORVELLA_SYNC_URL) ?? DEFAULT_SYNC_SERVER
