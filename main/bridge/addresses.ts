import { type Adapters, type LanAddress, networkAddresses } from '../util/networkAddresses.ts'
import { isLoopback, isPrivateAddress } from '../util/privateAddress.ts'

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
