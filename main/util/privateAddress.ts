const withoutMapping = (address: string) => address.replace(/^::ffff:(?=\d+\.)/i, '')

export const isLoopback = (address: string): boolean => /^(?:127\.|::1$)/.test(withoutMapping(address))

/** Whether an IP address is one of this computer, of a home or office network, or of a VPN overlay (100.64.0.0/10). */
export function isPrivateAddress(address: string): boolean {
  const plain = withoutMapping(address)
  // Four digits: "fc::1" is 00fc::1.
  if (plain.includes(':')) return /^(?:::1$|f[cd][\da-f]{2}:|fe80:)/i.test(plain)
  if (!/^\d+(?:\.\d+){3}$/.test(plain)) return false
  const [first, second = 0] = plain.split('.').map(Number)
  return (
    first === 127 ||
    first === 10 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 169 && second === 254) ||
    (first === 100 && second >= 64 && second <= 127)
  )
}
