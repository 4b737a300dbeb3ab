/** Where the codewords and the fixed patterns lie in a symbol. */
import { alignmentCount, bitsOf, type Level, upTo } from './codewords.ts'

/** By row, then column; true is dark. */
export type Modules = boolean[][]

export interface Matrix {
  modules: Modules
  /** Of the modules that no mask changes. */
  isFunction: Modules
}

const FORMAT_ECL_BITS: Record<Level, number> = { L: 1, M: 0 }
const FORMAT_GENERATOR = 0b10100110111
const FORMAT_MASK = 0b101010000010010
const VERSION_GENERATOR = 0b1111100100101
const TIMING = 6

export const MASKS: ((x: number, y: number) => boolean)[] = [
  (x, y) => (x + y) % 2 === 0,
  (_, y) => y % 2 === 0,
  x => x % 3 === 0,
  (x, y) => (x + y) % 3 === 0,
  (x, y) => (Math.floor(x / 3) + Math.floor(y / 2)) % 2 === 0,
  (x, y) => ((x * y) % 2) + ((x * y) % 3) === 0,
  (x, y) => (((x * y) % 2) + ((x * y) % 3)) % 2 === 0,
  (x, y) => (((x + y) % 2) + ((x * y) % 3)) % 2 === 0,
]

/** A value followed by the check bits of a BCH code. */
function withCheckBits(value: number, generator: number): number {
  const shifted = value << (31 - Math.clz32(generator))
  let rest = shifted
  while (Math.clz32(rest) <= Math.clz32(generator))
    rest ^= generator << (Math.clz32(generator) - Math.clz32(rest))
  return shifted | rest
}

function alignmentPositions(version: number, size: number): number[] {
  if (version === 1) return []
  const count = alignmentCount(version)
  const step = version === 32 ? 26 : 2 * Math.ceil((size - 13) / (2 * count - 2))
  return upTo(count).map(at => (at === 0 ? TIMING : size - 7 - (count - 1 - at) * step))
}

/** The places of the format's 15 bits, lowest first, in both of its copies. */
function formatPlaces(size: number): [x: number, y: number, bit: number][] {
  const aroundCorner = [0, 1, 2, 3, 4, 5, 7, 8]
  return upTo(15).flatMap(bit => [
    bit < 8 ? [8, aroundCorner[bit]!, bit] : [aroundCorner[14 - bit]!, 8, bit],
    bit < 8 ? [size - 1 - bit, 8, bit] : [8, size - 15 + bit, bit],
  ])
}

function functionPatterns(version: number): Matrix {
  const size = 4 * version + 17
  const grid = () => upTo(size).map(() => Array<boolean>(size).fill(false))
  const [modules, isFunction] = [grid(), grid()]
  const put = (x: number, y: number, isDark: boolean) => {
    if (modules[y]?.[x] === undefined) return
    modules[y][x] = isDark
    isFunction[y]![x] = true
  }
  /** Squares around a centre, from the inside out. */
  const rings = (x: number, y: number, pattern: string) => {
    const reach = upTo(2 * pattern.length - 1).map(at => at - pattern.length + 1)
    for (const dy of reach)
      for (const dx of reach) put(x + dx, y + dy, pattern[Math.max(Math.abs(dx), Math.abs(dy))] === '1')
  }

  for (const corner of [3, size - 4]) {
    rings(corner, 3, '11010')
    rings(3, corner, '11010')
  }
  const centres = alignmentPositions(version, size)
  for (const y of centres) for (const x of centres) if (!isFunction[y]![x]) rings(x, y, '101')
  for (let at = 8; at < size - 8; at++) {
    put(at, TIMING, at % 2 === 0)
    put(TIMING, at, at % 2 === 0)
  }
  for (const [x, y] of formatPlaces(size)) put(x, y, false)
  put(8, size - 8, true)
  const versionBits = withCheckBits(version, VERSION_GENERATOR)
  for (const bit of upTo(version >= 7 ? 18 : 0)) {
    const [across, along] = [size - 11 + (bit % 3), Math.floor(bit / 3)]
    put(across, along, ((versionBits >> bit) & 1) === 1)
    put(along, across, ((versionBits >> bit) & 1) === 1)
  }
  return { modules, isFunction }
}

export function buildMatrix(version: number, codewords: number[]): Matrix {
  const matrix = functionPatterns(version)
  const { modules, isFunction } = matrix
  const bits = codewords.map(codeword => bitsOf(codeword, 8)).join('')
  const columns = upTo(modules.length)
    .filter(x => x !== TIMING)
    .reverse()
  const rows = upTo(modules.length)
  let next = 0
  // In strips of two columns from the right, up and down in turn.
  for (let strip = 0; strip < columns.length; strip += 2) {
    for (const y of rows.reverse()) {
      for (const x of columns.slice(strip, strip + 2))
        if (!isFunction[y]![x]) modules[y]![x] = bits[next++] === '1'
    }
  }
  return matrix
}

/** The finished modules: masked, and with the format that names the mask. */
export function applyMask({ modules, isFunction }: Matrix, level: Level, mask: number): Modules {
  const inverts = MASKS[mask]!
  const masked = modules.map((row, y) =>
    row.map((isDark, x) => isDark !== (!isFunction[y]![x] && inverts(x, y))),
  )
  const format = withCheckBits((FORMAT_ECL_BITS[level] << 3) | mask, FORMAT_GENERATOR) ^ FORMAT_MASK
  for (const [x, y, bit] of formatPlaces(modules.length)) masked[y]![x] = ((format >> bit) & 1) === 1
  return masked
}

/** How hard a symbol is to read; lower is better. */
export function penalty(modules: Modules): number {
  const rows = modules.map(row => row.map(Number).join(''))
  const columns = modules.map((_, x) => rows.map(row => row[x]).join(''))
  let score = 0
  for (const line of [...rows, ...columns]) {
    for (const [run] of line.matchAll(/0{5,}|1{5,}/g)) score += run.length - 2
    // What looks like a finder pattern; beyond the edge all is light.
    score += 40 * [...`0000${line}0000`.matchAll(/(?=10111010000)|(?<=0000)(?=1011101)/g)].length
  }
  for (const [y, below] of rows.slice(1).entries()) {
    const row = rows[y]!
    for (let x = 1; x < row.length; x++)
      if (row[x] === row[x - 1] && row[x] === below[x] && row[x] === below[x - 1]) score += 3
  }
  const all = modules.flat()
  const imbalance = Math.abs(20 * all.filter(Boolean).length - 10 * all.length) / all.length
  return score + 10 * Math.max(0, Math.ceil(imbalance) - 1)
}
