/** They end the host of an address, and a "^" in a pattern stands for one of them. */
export const separatorCharacters = ':?/=^'

const HOST = /^(?:[^:]*:)?\/*(\[[^\]/]*\]|[^:?/=^]*)/

/** Where the host of an address begins and ends. Parsing the whole address would cost more than judging it. */
export function findHost(url: string): [start: number, end: number] {
  const [upToEnd, host] = HOST.exec(url)!
  return [upToEnd.length - host!.length, upToEnd.length]
}

/** Without the port. */
export const getUrlHost = (url: string): string => url.slice(...findHost(url))

/** Whether the tested host is the base host or a sub-domain of it. */
export function isSameOriginHost(base: string, tested: string): boolean {
  return tested.endsWith(base) && (tested.length === base.length || tested.at(-base.length - 1) === '.')
}

/** Sub-domains that are siblings count as strangers. */
export const isThirdPartyHost = (one: string, other: string): boolean =>
  !isSameOriginHost(one, other) && !isSameOriginHost(other, one)
