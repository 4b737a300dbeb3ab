const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** The password vault's address. Passwords go there, so it is reached in the clear only on this computer. */
export function lockhavenUrl(address = process.env.LOCKHAVEN_URL): string | undefined {
  if (!address || !URL.canParse(address)) return undefined
  const url = new URL(address)
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && LOCAL_HOSTS.includes(url.hostname))
  return isSafe ? url.href : undefined
}
