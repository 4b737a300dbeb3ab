export const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]']

export const isThisComputer = (host: string): boolean =>
  LOCAL_HOSTS.includes(host) || host.endsWith('.localhost')

/** Whether nobody on the way to an address can read what goes there, or answer in its place. */
export function isSafeOnTheWay(address: string): boolean {
  if (!URL.canParse(address)) return false
  const { protocol, hostname } = new URL(address)
  return protocol === 'https:' || (protocol === 'http:' && isThisComputer(hostname))
}

/** The address of a service that gets passwords or gives programs, such as the vault or the updates, if it is a safe one. */
export const serviceAddress = (address: unknown): URL | undefined =>
  typeof address === 'string' && isSafeOnTheWay(address) ? new URL(address) : undefined

/** No service comes with the browser: a built-in address lies under ".invalid", and nothing is sent there. */
export const isUnsetAddress = (url: URL): boolean => url.hostname.endsWith('.invalid')

/** What to say in place of asking a service that nobody has named. */
export const noAddressText = (service: string, variable: string): string =>
  `No ${service} address is set (${variable}).`
