/** Turns a picture of any kind, drawings in SVG included, into PNG. */
export async function toPng(address: string): Promise<string> {
  const image = new Image()
  image.src = address
  await image.decode()
  const canvas = document.createElement('canvas')
  // A drawing without a size of its own gets the one that a page would give it.
  canvas.width = image.naturalWidth || 300
  canvas.height = image.naturalHeight || 150
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/png')
}
