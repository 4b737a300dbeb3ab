import { documentOfViewer } from '../../ext/viewers/addresses.ts'
import type { Place } from '../../messages/places/places.ts'
import { swallow } from '../util/debug.ts'
import { places } from './places.ts'

/**
 * The address that a bookmark of a tab's page has, and what is known of it. A document in a viewer is bookmarked under
 * its own address, which means the same on every computer. Earlier versions took the viewer's: such a bookmark goes on.
 */
export async function bookmarkOf(tabURL: string): Promise<{ url: string; known?: Place | null }> {
  const find = (url: string) => places.getItem(url).catch(swallow)
  const url = documentOfViewer(tabURL)?.href ?? tabURL
  const known = await find(url)
  if (url === tabURL || known?.isBookmarked) return { url, known }
  const old = await find(tabURL)
  return old?.isBookmarked ? { url: tabURL, known: old } : { url, known }
}
