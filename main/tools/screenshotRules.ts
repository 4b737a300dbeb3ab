import type { Area, Size } from '../../messages/tools.ts'
import { type Picture, readPicture } from '../util/pictures.ts'

const MAX_DATA_URL = 48 * 2 ** 20
const MAX_COORDINATE = 100_000
const MAX_NAME = 120

export async function pngFromDataUrl(dataUrl: string): Promise<Picture> {
  const [, data] = /^data:image\/png;base64,([A-Za-z0-9+/]+=*)$/.exec(dataUrl) ?? []
  if (!data || dataUrl.length > MAX_DATA_URL) throw new Error('Not a PNG image.')
  return readPicture(Buffer.from(data, 'base64')).catch(() => {
    throw new Error('The image is empty.')
  })
}

const isFrom = (least: number) => (value: number) => value >= least && value <= MAX_COORDINATE

/** Turns an area of a view that is `viewWidth` wide into pixels of the view's picture, cut at its edges. */
export function areaInPicture(picture: Size, { x, y, width, height }: Area, viewWidth: number) {
  if (![x, y].every(isFrom(0)) || ![width, height, viewWidth].every(isFrom(1)))
    throw new Error('Bad selection.')
  const scaled = (length: number) => Math.round((length * picture.width) / viewWidth)
  const [left, top] = [scaled(x), scaled(y)]
  const area = {
    left,
    top,
    width: Math.min(scaled(width), picture.width - left),
    height: Math.min(scaled(height), picture.height - top),
  }
  if (area.width < 1 || area.height < 1) throw new Error('The selected area is empty.')
  return area
}

export function pngFileName(suggested: string): string {
  const name = suggested
    .slice(0, MAX_NAME)
    .replace(/[^\w.-]+/g, '-')
    .replace(/^[.-]+/, '')
  if (!name) return 'corvella-screenshot.png'
  return /\.png$/i.test(name) ? name : `${name}.png`
}
