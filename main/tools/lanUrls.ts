import { networkInterfaces } from 'node:os'
import type { LanUrls } from '../../messages/tools.ts'

const HINT =
  'Your phone must be on the same Wi-Fi. The server must listen on all interfaces, e.g. php artisan serve --host=0.0.0.0 --port=8000 or npm run dev -- --host. Windows Firewall may ask to allow it.'
const VIRTUAL = /vEthernet|VirtualBox|VMware|WSL|Hyper-V|Loopback|docker|vbox/i
/** The networks that a phone is likeliest to be in come first. */
const NETWORKS = [/^192\.168\./, /^10\./, /^172\.(1[6-9]|2\d|3[01])\./, /^/]

type Interfaces = ReturnType<typeof networkInterfaces>

function lanAddresses(interfaces: Interfaces): { ip: string; name: string; rank: number }[] {
  return Object.entries(interfaces)
    .flatMap(([name, entries = []]) =>
      entries
        .filter(
          ({ internal, family, address }) => !internal && family === 'IPv4' && !/^169\.254\./.test(address),
        )
        .map(({ address: ip }) => {
          const rank = (VIRTUAL.test(name) ? 10 : 0) + NETWORKS.findIndex(network => network.test(ip))
          return { ip, name, rank }
        }),
    )
    .sort((a, b) => a.rank - b.rank)
}

/** The addresses under which others in the network find a page of this computer. */
export function lanUrls(url: string, interfaces = networkInterfaces()): LanUrls {
  const text = url.slice(0, 8000)
  const { protocol = '', hostname = '' } = URL.canParse(text) ? new URL(text) : {}
  if (!/^https?:$/.test(protocol) || !['localhost', '127.0.0.1', '[::1]'].includes(hostname))
    return { urls: [], hint: HINT, local: false }
  const addresses = lanAddresses(interfaces)
  return {
    urls: addresses.map(({ ip }) => Object.assign(new URL(text), { hostname: ip }).href),
    names: addresses.map(({ name }) => name),
    hint: HINT,
    local: true,
  }
}
