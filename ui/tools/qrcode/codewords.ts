/** From a text's bytes to the codewords of a symbol, in byte mode, as ISO/IEC 18004 has them. */

export type Level = 'L' | 'M'

// biome-ignore format: one column for each version
const ECC_PER_BLOCK: Record<Level, number[]> = {
  L: [-1,  7, 10, 15, 20, 26, 18, 20, 24, 30, 18, 20, 24, 26, 30, 22, 24, 28, 30, 28, 28,
          28, 28, 30, 30, 26, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30],
  M: [-1, 10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26,
          26, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28],
}
// biome-ignore format: one column for each version
const NUM_BLOCKS: Record<Level, number[]> = {
  L: [-1,  1,  1,  1,  1,  1,  2,  2,  2,  2,  4,  4,  4,  4,  4,  6,  6,  6,  6,  7,  8,
           8,  9,  9, 10, 12, 12, 12, 13, 14, 15, 16, 17, 18, 19, 19, 20, 21, 22, 24, 25],
  M: [-1,  1,  1,  1,  2,  2,  4,  4,  4,  5,  5,  5,  8,  9,  9, 10, 10, 11, 13, 14, 16,
          17, 17, 18, 20, 21, 23, 25, 26, 28, 29, 31, 33, 35, 37, 38, 40, 43, 45, 47, 49],
}
const BYTE_MODE = 0b0100
/** x⁸ + x⁴ + x³ + x² + 1 */
const FIELD = 0x11d

export const upTo = (length: number): number[] => Array.from({ length }, (_, index) => index)
export const alignmentCount = (version: number): number => Math.floor(version / 7) + 2

function numRawDataModules(version: number): number {
  const count = alignmentCount(version)
  const alignment = version >= 2 ? (25 * count - 10) * count - 55 : 0
  return (16 * version + 128) * version + 64 - alignment - (version >= 7 ? 36 : 0)
}

const numDataCodewords = (version: number, level: Level) =>
  Math.floor(numRawDataModules(version) / 8) - ECC_PER_BLOCK[level][version]! * NUM_BLOCKS[level][version]!

const countWidth = (version: number) => (version <= 9 ? 8 : 16)

/** The smallest version that holds so many bytes, if any does. */
export const pickVersion = (length: number, level: Level): number | undefined =>
  upTo(41).find(
    version => version > 0 && 4 + countWidth(version) + 8 * length <= 8 * numDataCodewords(version, level),
  )

export const bitsOf = (value: number, width: number): string => value.toString(2).padStart(width, '0')

function dataCodewords(bytes: Uint8Array, version: number, level: Level): number[] {
  const head = bitsOf(BYTE_MODE, 4) + bitsOf(bytes.length, countWidth(version))
  // The mode takes half a byte, so the terminator always fits and always ends one.
  const bits = `${head}${Array.from(bytes, byte => bitsOf(byte, 8)).join('')}0000`
  const used = bits.match(/.{8}/g)!.map(byte => Number.parseInt(byte, 2))
  const padding = upTo(numDataCodewords(version, level) - used.length).map(at => (at % 2 ? 0x11 : 0xec))
  return [...used, ...padding]
}

/** In GF(256). */
function times(a: number, b: number): number {
  let product = 0
  for (let rest = b, shifted = a; rest > 0; rest >>= 1) {
    if (rest & 1) product ^= shifted
    shifted = shifted & 0x80 ? (shifted << 1) ^ FIELD : shifted << 1
  }
  return product
}

/** (x − α⁰)(x − α¹)…, highest power first. */
function rsDivisor(degree: number): number[] {
  let polynomial = [1]
  for (let root = 1; polynomial.length <= degree; root = times(root, 2)) {
    const before = polynomial
    polynomial = [...before, 0].map((factor, at) => factor ^ times(before[at - 1] ?? 0, root))
  }
  return polynomial
}

function rsRemainder(data: number[], divisor: number[]): number[] {
  const rest = [...data, ...divisor.slice(1).fill(0)]
  for (const at of data.keys()) {
    const leading = rest[at]!
    for (const [offset, factor] of divisor.entries()) rest[at + offset]! ^= times(factor, leading)
  }
  return rest.slice(data.length)
}

/** The first of every block, then the second, and so on. The last block is a longest one. */
const interleave = (blocks: number[][]) =>
  upTo(blocks.at(-1)!.length).flatMap(at => blocks.flatMap(block => block[at] ?? []))

function addEccAndInterleave(data: number[], version: number, level: Level): number[] {
  const count = NUM_BLOCKS[level][version]!
  const shortLength = Math.floor(data.length / count)
  const shortBlocks = count - (data.length % count)
  const startOf = (block: number) => block * shortLength + Math.max(0, block - shortBlocks)
  const blocks = upTo(count).map(block => data.slice(startOf(block), startOf(block + 1)))
  const divisor = rsDivisor(ECC_PER_BLOCK[level][version]!)
  return [...interleave(blocks), ...interleave(blocks.map(block => rsRemainder(block, divisor)))]
}

export const codewordsOf = (bytes: Uint8Array, version: number, level: Level): number[] =>
  addEccAndInterleave(dataCodewords(bytes, version, level), version, level)
