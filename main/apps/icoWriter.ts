const SIDES = [256, 48, 32, 16]
const HEADER = 6
const ENTRY = 16

/** An icon file for Windows with a PNG of each usual size. */
export async function writeIco(png: Buffer): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  const images = await Promise.all(
    SIDES.map(side => sharp(png).resize(side, side, { fit: 'fill' }).png().toBuffer()),
  )
  const directory = Buffer.alloc(HEADER + ENTRY * images.length)
  directory.writeUInt16LE(1, 2)
  directory.writeUInt16LE(images.length, 4)
  let offset = directory.length
  for (const [index, { length }] of images.entries()) {
    const at = HEADER + ENTRY * index
    // One byte can't hold 256, which is written as 0.
    const side = SIDES[index]! % 256
    directory.writeUInt8(side, at)
    directory.writeUInt8(side, at + 1)
    directory.writeUInt16LE(1, at + 4)
    directory.writeUInt16LE(32, at + 6)
    directory.writeUInt32LE(length, at + 8)
    directory.writeUInt32LE(offset, at + 12)
    offset += length
  }
  return Buffer.concat([directory, ...images])
}
