import { isWebAddress } from '../../ext/addresses.ts'
import { places } from '../places/places.ts'
import { tabs } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { urlParser } from '../util/urlParser.ts'

const SCHEME = /^https?:/i

const withoutSlash = (address: string) => address.replace(/\/$/, '')

/** Unless a text names its scheme, it has that of a known address. */
const asAddress = (typed: string, { protocol }: URL) =>
  URL.parse(SCHEME.test(typed) ? typed : `${protocol}//${typed}`)

/** The address that is typed in whole, if a known page, or the front page of its site, has it. It is meant as it is. */
export function addressTyped(typed: string, address: string): string | undefined {
  // The browser's own pages have names like ordinary words, which are typed to be searched.
  if (!isWebAddress(address))
    return [urlParser.basicURL(address), address].includes(typed) ? address : undefined
  const known = URL.parse(address)
  const own = known && asAddress(typed, known)?.href
  if (!own) return undefined
  const isSame = (one: string, other: string) =>
    one === other || (!SCHEME.test(typed) && one === other.replace('//www.', '//'))
  if (isSame(own, known.href)) return known.href
  const { origin, pathname } = known
  const pages = [origin, withoutSlash(origin + pathname)]
  return pages.some(page => isSame(withoutSlash(own), page)) ? own : undefined
}

/** Sites of the history that only it can tell from words to search for. */
let intranet: readonly string[] = []

/** To be called as the address bar opens: Enter does not wait for the history. */
export async function learnIntranet(): Promise<void> {
  intranet = (await places.getIntranetSites().catch(swallow)) ?? intranet
}

/** The address that a typed text is because the user has been at its host. */
export function intranetAddress(text: string): string | undefined {
  const typed = text.trim()
  if (/\s/.test(typed)) return undefined
  const isAddress = urlParser.isPossibleURL(typed)
  // The history hears of a page only after a while, and of a private one never.
  const visited = isAddress ? intranet : [...intranet, ...tabs.get().map(({ url }) => url)]
  const host = urlParser.getDomain(typed)
  const sites = visited
    .filter(isWebAddress)
    .flatMap(url => URL.parse(url) ?? [])
    .filter(({ hostname }) => hostname === host)
  // What speaks HTTPS at one port of this computer tells nothing of the others.
  const site =
    sites.find(known => asAddress(typed, known)?.port === known.port) ?? (isAddress ? undefined : sites[0])
  return site && asAddress(typed, site)?.href
}
