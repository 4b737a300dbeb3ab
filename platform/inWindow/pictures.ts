import type { Size } from './wire.ts'

function draw(picture: CanvasImageSource, { width, height }: Size): string {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.getContext('2d')?.drawImage(picture, 0, 0, width, height)
  return canvas.toDataURL('image/png')
}

/** Turns a picture of any kind, drawings in SVG included, into PNG. */
export async function toPng(address: string): Promise<string> {
  const image = new Image()
  image.src = address
  await image.decode()
  // A drawing without a size of its own gets the one that a page would give it.
  return draw(image, { width: image.naturalWidth || 300, height: image.naturalHeight || 150 })
}

/**
 * Stretches a screenshot to a size, as PNG. Not by way of an image element: the engine keeps the pixels of those,
 * some megabytes each, long after the element has gone.
 */
export async function shrink(base64: string, size: Size): Promise<string> {
  const text = atob(base64)
  const bytes = new Uint8Array(text.length).map((_, index) => text.charCodeAt(index))
  const bitmap = await createImageBitmap(new Blob([bytes]), {
    resizeWidth: size.width,
    resizeHeight: size.height,
    resizeQuality: 'medium',
  })
  try {
    return draw(bitmap, size)
  } finally {
    bitmap.close()
  }
}
