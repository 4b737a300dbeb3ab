import { type Adapters, type LanAddress, networkAddresses } from '../util/networkAddresses.ts'

const withoutMapping = (address: string) => address.replace(/^::ffff:/i, '')

const isLoopback = (address: string): boolean => /^(127\.|::1$)/.test(withoutMapping(address))

/** Of this computer, of a home or office network, or of a VPN overlay (100.64.0.0/10). */
export function isPrivateAddress(address: string): boolean {
  const plain = withoutMapping(address)
  if (isLoopback(plain) || /^(10\.|192\.168\.|169\.254\.|f[cd]|fe80)/i.test(plain)) return true
  const [first, second = Number.NaN] = plain.split('.').map(Number)
  return (first === 172 && second >= 16 && second <= 31) || (first === 100 && second >= 64 && second <= 127)
}

/** A page on a name that was rebound to this computer comes from loopback too, but sends that name as its host. */
export const isLocalRequest = (remoteAddress: string, host = ''): boolean =>
  isLoopback(remoteAddress) && /^(127\.0\.0\.1|localhost):\d+$/.test(host)

const VIRTUAL = /vEthernet|WSL|Hyper-V|VirtualBox|VMware|Docker|Loopback| 169\.254\./i

const rankOf = ({ name, address }: LanAddress) =>
  (VIRTUAL.test(`${name} ${address}`) ? 2 : 0) + (/^(192\.168|10)\./.test(address) ? 0 : 1)

/** Where others in the network can reach this computer, the likeliest first. */
export const lanAddresses = (adapters?: Adapters): LanAddress[] =>
  networkAddresses(adapters)
    .filter(({ address }) => isPrivateAddress(address))
    .sort((a, b) => rankOf(a) - rankOf(b))
