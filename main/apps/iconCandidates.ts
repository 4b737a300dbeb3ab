import type { PageIcon } from '../../messages/apps.ts'
import { webUrl } from './values.ts'

export interface IconSource {
  src: string
  /** The side of the largest picture that it holds, in pixels. */
  size: number
}

/** A drawing serves at every size. */
export const VECTOR_SIZE = 512
const TOUCH_SIZE = 180
const UNKNOWN_SIZE = 32
/** The size that an app's icon is kept in. */
const BEST_SIZE = 256
const MAX_DATA = 600_000
const MAX_CANDIDATES = 6

const IMAGE_DATA = /^data:image\/(?:png|jpeg|webp|gif|x-icon|vnd\.microsoft\.icon|svg\+xml)[;,]/i

export const isImageData = (address: string): boolean =>
  address.length <= MAX_DATA && IMAGE_DATA.test(address)

/** The largest side in a list of sizes such as "48x48 96x96". */
export function largestSize(sizes: unknown): number {
  if (typeof sizes !== 'string') return 0
  const sides = sizes
    .toLowerCase()
    .split(/\s+/)
    .map(size => {
      if (size === 'any') return VECTOR_SIZE
      const [, width, height] = /^(\d{1,4})x(\d{1,4})$/.exec(size) ?? []
      return Math.min(Number(width ?? 0), Number(height ?? 0))
    })
  return Math.max(...sides)
}

/** One that has to be enlarged comes after all that have not. */
const scoreOf = (size: number): number =>
  size < BEST_SIZE / 2 ? size : 1000 - Math.abs(Math.min(size, 1024) - BEST_SIZE)

const bestFirst = (icons: IconSource[]): IconSource[] =>
  icons.toSorted((one, other) => scoreOf(other.size) - scoreOf(one.size))

const sizeOf = ({ sizes, touch }: PageIcon) => (touch ? TOUCH_SIZE : largestSize(sizes) || UNKNOWN_SIZE)

/** The addresses to try for an app's icon, in this order. */
export function iconCandidates(
  ofManifest: IconSource[],
  ofPage: readonly PageIcon[],
  pageUrl: string,
): string[] {
  const addresses = [
    ...bestFirst(ofManifest),
    ...bestFirst(ofPage.map(icon => ({ src: icon.src, size: sizeOf(icon) }))),
    { src: new URL('/favicon.ico', pageUrl).href },
  ].map(({ src }) => src)
  return [...new Set(addresses)]
    .filter(address => isImageData(address) || webUrl(address) !== null)
    .slice(0, MAX_CANDIDATES)
}
