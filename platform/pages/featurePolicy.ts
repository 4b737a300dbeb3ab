import type { HeaderList } from '../requests.ts'
import { headerOf } from '../responses.ts'

const HEADER = 'Permissions-Policy'
/**
 * The engine lets a page pass these on to the frames of other sites, with the permission that the user gave to the page
 * alone.
 */
const FEATURES = ['camera', 'microphone', 'geolocation', 'midi', 'clipboard-read'] as const
/** What the engine holds for all partitions alike, and so for private pages too. */
const SHARED: readonly string[] = ['midi', 'clipboard-read']

const isHeader = ({ name }: HeaderList[number]) => name.toLowerCase() === HEADER.toLowerCase()

/** Gives a page's headers such that it keeps these features to itself; nothing for what is no page. */
export function keepFeatures(headers: HeaderList, isPrivate: boolean): HeaderList | undefined {
  const type = headerOf(headers, 'content-type')
  if (!/html|xml/i.test(type ?? '')) return undefined
  const asked = headers.flatMap(header => (isHeader(header) ? header.value : [])).join()
  const rules = FEATURES.map(feature => {
    const [, list = 'self'] = new RegExp(`(?:^|[\\s,])${feature}=(\\([^)]*\\)|[^\\s,;]*)`).exec(asked) ?? []
    const isOpen = /\*|\bself\b/.test(list) && !(isPrivate && SHARED.includes(feature))
    return `${feature}=${isOpen ? '(self)' : '()'}`
  })
  // Of two rules for one feature the engine takes the last.
  return [...headers, { name: HEADER, value: rules.join(', ') }]
}
