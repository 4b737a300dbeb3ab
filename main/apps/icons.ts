import type { Sharp } from 'sharp'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { loadResource } from '../util/resources.ts'
import { isIco, openIco } from './icoReader.ts'
import { askPage } from './pageScript.ts'

const LIMITS = { size: 2 * 2 ** 20, time: 8000 }
const ICON_SIDE = 256
const SMALLEST_SIDE = 8
/** A larger one can take a gigabyte and seconds to decode, however small its file is. */
const LARGEST_SIDE = 4096
const FORMATS = ['png', 'jpeg', 'webp', 'gif', 'svg']

const DRAWN_START = 'data:image/png;base64,'
const MAX_DRAWN = 3 * LIMITS.size

const hasGoodSize = ({ width, height }: { width: number; height: number }): boolean =>
  Math.min(width, height) >= SMALLEST_SIDE && Math.max(width, height) <= LARGEST_SIDE

async function open(bytes: Buffer): Promise<Sharp | undefined> {
  if (isIco(bytes)) {
    const picture = await openIco(bytes, hasGoodSize)
    return Buffer.isBuffer(picture) ? open(picture) : picture
  }
  const { default: sharp } = await import('sharp')
  const image = sharp(bytes)
  const { format, width, height } = await image.metadata()
  return FORMATS.includes(format) && hasGoodSize({ width, height }) ? image : undefined
}

/** Any picture as the PNG that an app keeps; nothing when it is none, too small or too large. */
export async function toIcon(bytes: Buffer): Promise<Buffer | undefined> {
  const image = await open(bytes).catch(swallow)
  const size = { fit: 'inside', withoutEnlargement: true } as const
  return image?.resize(ICON_SIDE, ICON_SIDE, size).png().toBuffer().catch(swallow)
}

/** Red, green, blue and opacity of each pixel of a square. */
export async function toPixels(png: Buffer, side: number): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  const background = { r: 0, g: 0, b: 0, alpha: 0 }
  return sharp(png)
    .resize(side, side, { fit: 'contain', background })
    .ensureAlpha()
    .toColourspace('srgb')
    .raw()
    .toBuffer()
}

const isOfSite = (address: string, origin: string) =>
  address.startsWith('data:') || new URL(address).origin === origin

/** The page draws what is its own, with the rights that it has on its site. */
async function drawInPage(page: PageView, address: string): Promise<Buffer | undefined> {
  const drawn = await askPage(page, 'drawIcon', address)
  if (typeof drawn !== 'string' || !drawn.startsWith(DRAWN_START) || drawn.length >= MAX_DRAWN)
    return undefined
  return toIcon(Buffer.from(drawn.slice(DRAWN_START.length), 'base64'))
}

async function fetchIcon(address: string): Promise<Buffer | undefined> {
  const resource = address.startsWith('data:') ? undefined : await loadResource(address, LIMITS)
  return resource && toIcon(resource.body)
}

/** The first of these addresses that gives a usable picture. */
export async function pickIcon(page: PageView, candidates: readonly string[]): Promise<Buffer | undefined> {
  const { origin } = new URL(page.url)
  for (const address of candidates) {
    if (page.isDestroyed) return undefined
    const icon =
      (isOfSite(address, origin) ? await drawInPage(page, address) : undefined) ?? (await fetchIcon(address))
    if (icon) return icon
  }
  return undefined
}
