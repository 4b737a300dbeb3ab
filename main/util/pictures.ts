import type { Sharp } from 'sharp'
import type { ToolBlock } from '../agent/tools/catalogue.ts'

export interface Picture {
  png: Buffer
  width: number
  height: number
}

const MODEL_MAX_SIDE = 4000
/** Its base64 form stays under the 5 MiB that a model takes. */
const MODEL_PNG_BYTES = 3.6 * 2 ** 20
const REDUCTIONS = 8

/** The codec works in threads of its own, and loads with the first picture. A whole page exceeds its usual limit. */
export async function openPicture(bytes: Buffer): Promise<Sharp> {
  const { default: sharp } = await import('sharp')
  return sharp(bytes, { limitInputPixels: false })
}

export async function toPicture(image: Sharp): Promise<Picture> {
  const { data, info } = await image.png().toBuffer({ resolveWithObject: true })
  return { png: data, width: info.width, height: info.height }
}

/** Fails for anything but a PNG. */
export async function readPicture(png: Buffer): Promise<Picture> {
  const { format, width, height } = await (await openPicture(png)).metadata()
  if (format !== 'png') throw new Error('Not a PNG image.')
  return { png, width, height }
}

/** Makes a picture as small as a model needs it; `note` says so when it had to. */
export async function fitForModel(picture: Picture): Promise<Picture & { note: string }> {
  const scaled = async ({ width, height }: Picture, factor: number) => {
    const side = (length: number) => Math.max(1, Math.round(length * factor))
    return toPicture((await openPicture(picture.png)).resize(side(width), side(height), { fit: 'fill' }))
  }
  const longerSide = Math.max(picture.width, picture.height)
  let fitted = longerSide > MODEL_MAX_SIDE ? await scaled(picture, MODEL_MAX_SIDE / longerSide) : picture
  // The engine packs its pictures for speed, so one that is too long may fit as it is.
  if (fitted === picture && picture.png.length > MODEL_PNG_BYTES) fitted = await scaled(picture, 1)
  for (let step = 0; fitted.png.length > MODEL_PNG_BYTES; step++) {
    if (step === REDUCTIONS) throw new Error('The image is too large to send.')
    fitted = await scaled(fitted, 0.75)
  }
  const { width, height } = fitted
  const isSmaller = width < picture.width || height < picture.height
  return {
    ...fitted,
    note: isSmaller ? `Downscaled to ${width} x ${height} px to fit the model limits.` : '',
  }
}

/** A picture as part of a tool's answer: a JPEG, or a PNG if that is no longer than `pngBytes`. */
export async function imageBlock(
  png: Buffer,
  { width, quality, pngBytes }: { width: number; quality: number; pngBytes?: number },
): Promise<ToolBlock> {
  const image = (await openPicture(png)).resize({ width, withoutEnlargement: true })
  const block = (media_type: 'image/png' | 'image/jpeg', bytes: Buffer): ToolBlock => ({
    type: 'image',
    source: { type: 'base64', media_type, data: bytes.toString('base64') },
  })
  if (pngBytes) {
    const lossless = await image.clone().png().toBuffer()
    if (lossless.length <= pngBytes) return block('image/png', lossless)
  }
  return block('image/jpeg', await image.jpeg({ quality }).toBuffer())
}
