export const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]']

export const isThisComputer = (host: string): boolean =>
  LOCAL_HOSTS.includes(host) || host.endsWith('.localhost')

/**
 * The address of a service that gets passwords or gives programs: the vault, the mail service, sync, updates. It is
 * reached in the clear only on this computer. Anything else gives nothing.
 */
export function serviceAddress(address: unknown): URL | undefined {
  if (typeof address !== 'string' || !URL.canParse(address)) return undefined
  const url = new URL(address)
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && isThisComputer(url.hostname))
  return isSafe ? url : undefined
}

/** No service comes with the browser: a built-in address lies under ".invalid", and nothing is sent there. */
export const isUnsetAddress = (url: URL): boolean => url.hostname.endsWith('.invalid')

/** What to say in place of asking a service that nobody has named. */
export const noAddressText = (service: string, variable: string): string =>
  `No ${service} address is set (${variable}).`
