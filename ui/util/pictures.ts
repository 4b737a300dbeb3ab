import { swallow } from './debug.ts'
import { ipc } from './ipc.ts'

/** Stands for a page without an icon of its own. */
export const BROWSER_ICON = 'icons/icon256.png'

const MAX_CACHED = 500
const RETRIES_AFTER = 60_000

/** Pictures of web sites as data addresses, the least recently shown first; undefined for one that can't be had. */
const cache = new Map<string, string | undefined>()
const loading = new Map<string, Promise<string | undefined>>()
const wanted = new WeakMap<HTMLImageElement, string>()

function remember(address: string, picture: string | undefined): void {
  cache.delete(address)
  cache.set(address, picture)
  if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value!)
  if (!picture) setTimeout(() => cache.delete(address), RETRIES_AFTER)
}

/** Gives a picture of a web site as a data address, which the interface may show and read. */
export async function loadPicture(address: string): Promise<string | undefined> {
  if (!/^https?:/i.test(address)) return address
  if (cache.has(address)) {
    remember(address, cache.get(address))
    return cache.get(address)
  }
  const known = loading.get(address)
  if (known) return known

  const answer = ipc.invoke('getPicture', address).catch(swallow)
  loading.set(address, answer)
  const picture = await answer
  loading.delete(address)
  remember(address, picture)
  return picture
}

/**
 * Shows a picture by its own address, wherever that is. Until it is there the image keeps what it shows; when it
 * can't be had the image raises "error", as images do.
 */
export async function setPicture(image: HTMLImageElement, address: string): Promise<void> {
  if (wanted.get(image) === address) return
  wanted.set(image, address)
  const picture = cache.get(address) ?? (await loadPicture(address))
  if (wanted.get(image) !== address) return
  if (picture) image.src = picture
  else image.dispatchEvent(new Event('error'))
}
