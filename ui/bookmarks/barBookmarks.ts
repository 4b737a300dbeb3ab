import { hostAndPortOf, withoutWww } from '../../ext/addresses.ts'
import type { Place } from '../../messages/places/places.ts'
import { hasBarTag } from './tags.ts'

const MAX_RECENT = 30

/** The address's host without "www." */
export const hostLabel = (url: string): string => withoutWww(hostAndPortOf(url)) || url

/** The name that a bookmark has on the bar. */
export const labelOf = ({ title, url }: Pick<Place, 'title' | 'url'>): string =>
  title && title !== url ? title : hostLabel(url)

/** The bookmarks with the bar's tag by name; while there are none, those visited last. */
export function pick(bookmarks: readonly Place[]): Place[] {
  const tagged = bookmarks.filter(hasBarTag)
  if (tagged.length > 0) {
    const byName = new Intl.Collator(undefined, { sensitivity: 'base' })
    return tagged.sort((a, b) => byName.compare(a.title || a.url, b.title || b.url))
  }
  return bookmarks.toSorted((a, b) => b.lastVisit - a.lastVisit).slice(0, MAX_RECENT)
}
