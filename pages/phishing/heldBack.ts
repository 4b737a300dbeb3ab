/** The address comes encoded twice. This page may change settings: it goes to web addresses only. */
export function heldBackAddress(query: string): URL | undefined {
  try {
    const address = new URL(decodeURIComponent(new URLSearchParams(query).get('url') ?? ''))
    return /^https?:$/.test(address.protocol) ? address : undefined
  } catch {
    return undefined
  }
}
