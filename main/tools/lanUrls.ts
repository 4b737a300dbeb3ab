import type { LanUrls } from '../../messages/tools.ts'
import { type Adapters, type LanAddress, networkAddresses } from '../util/networkAddresses.ts'

const HINT =
  'Your phone must be on the same Wi-Fi. The server must listen on all interfaces, e.g. php artisan serve --host=0.0.0.0 --port=8000 or npm run dev -- --host. Windows Firewall may ask to allow it.'
const VIRTUAL = /vEthernet|VirtualBox|VMware|WSL|Hyper-V|Loopback|docker|vbox/i
/** The networks that a phone is likeliest to be in come first. */
const NETWORKS = [/^192\.168\./, /^10\./, /^172\.(1[6-9]|2\d|3[01])\./, /^/]

const rankOf = ({ name, address }: LanAddress) =>
  (VIRTUAL.test(name) ? 10 : 0) + NETWORKS.findIndex(network => network.test(address))

/** The addresses under which others in the network find a page of this computer. */
export function lanUrls(url: string, adapters?: Adapters): LanUrls {
  const text = url.slice(0, 8000)
  const { protocol = '', hostname = '' } = URL.canParse(text) ? new URL(text) : {}
  if (!/^https?:$/.test(protocol) || !['localhost', '127.0.0.1', '[::1]'].includes(hostname))
    return { urls: [], hint: HINT, local: false }
  const addresses = networkAddresses(adapters)
    .filter(({ address }) => !address.startsWith('169.254.'))
    .sort((a, b) => rankOf(a) - rankOf(b))
  return {
    urls: addresses.map(({ address }) => Object.assign(new URL(text), { hostname: address }).href),
    names: addresses.map(({ name }) => name),
    hint: HINT,
    local: true,
  }
}
