import type { Sharp } from 'sharp'

/** An icon file is a list of pictures: six bytes of header, and sixteen for each picture. */
const HEADER = 6
const ENTRY = 16
/** As many as any real file has. */
const MAX_PICTURES = 64
const START = Buffer.from([0, 0, 1, 0])
const PNG_START = Buffer.from('\x89PNG', 'latin1')

export const isIco = (bytes: Buffer): boolean => bytes.subarray(0, START.length).equals(START)

interface Entry {
  head: Buffer
  /** In pixels; the file writes 256 as 0. */
  side: number
  depth: number
  picture: Buffer
}

function entriesOf(bytes: Buffer): Entry[] {
  const count = Math.min(bytes.readUInt16LE(4), MAX_PICTURES)
  return Array.from({ length: count }, (_, index) => {
    const head = Buffer.from(bytes.subarray(HEADER + index * ENTRY, HEADER + (index + 1) * ENTRY))
    const offset = head.readUInt32LE(12)
    return {
      head,
      side: head.readUInt8(0) || 256,
      depth: head.readUInt16LE(6),
      picture: bytes.subarray(offset, offset + head.readUInt32LE(8)),
    }
  })
}

/**
 * The best picture of an icon file: either a whole PNG, or pixels that are decoded only if `mayDecode` agrees to their
 * number. Fails when the file is damaged.
 */
export async function openIco(
  bytes: Buffer,
  mayDecode: (size: { width: number; height: number }) => boolean,
): Promise<Buffer | Sharp | undefined> {
  const [best] = entriesOf(bytes).toSorted((one, other) => other.side - one.side || other.depth - one.depth)
  if (!best) return undefined
  const { head, picture } = best
  if (picture.subarray(0, PNG_START.length).equals(PNG_START)) return picture
  // The height counts the mask below the picture too.
  const size = { width: picture.readInt32LE(4), height: Math.abs(picture.readInt32LE(8)) / 2 }
  if (!mayDecode(size)) return undefined

  const [{ default: decodeIco }, { default: sharp }] = await Promise.all([
    import('decode-ico'),
    import('sharp'),
  ])
  const start = Buffer.from([...START, 1, 0])
  head.writeUInt32LE(HEADER + ENTRY, 12)
  const [decoded] = decodeIco(Buffer.concat([start, head, picture]))
  if (!decoded) return undefined
  const { width, height, data } = decoded
  return sharp(data, { raw: { width, height, channels: 4 } })
}
