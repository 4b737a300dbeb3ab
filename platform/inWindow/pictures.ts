import type { Size } from './wire.ts'

/** Turns a picture of any kind, drawings in SVG included, into PNG, stretched to a size if one is given. */
export async function toPng(address: string, size?: Size): Promise<string> {
  const image = new Image()
  image.src = address
  await image.decode()
  // A drawing without a size of its own gets the one that a page would give it.
  const { width, height } = size ?? { width: image.naturalWidth || 300, height: image.naturalHeight || 150 }
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.getContext('2d')?.drawImage(image, 0, 0, width, height)
  return canvas.toDataURL('image/png')
}
