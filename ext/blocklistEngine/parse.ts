import type { FilterOptions } from './options.ts'
import { type ParsedFilter, parseFilter } from './parseFilter.ts'
import {
  ANCHOR_BITS,
  ANY_REQUEST,
  bucketOf,
  type FilterIndex,
  type FilterStore,
  forEachWord,
  HOST_ANCHORED,
  hash,
  KEY,
  LEFT_ANCHORED,
  OPTIONS_AND_ANCHORS,
  PATTERN_END,
  PATTERN_START,
  RIGHT_ANCHORED,
  ROW,
} from './store.ts'

/** Nearly every address has them, however few rules do. */
const COMMON_WORDS = ['http', 'https', 'www', 'com', 'js'].map(word => hash(word))

/** The words that are whole in every address that the pattern matches. */
function wordsOf({ data, hostAnchored, leftAnchored, rightAnchored }: ParsedFilter): number[] {
  const words: number[] = []
  forEachWord(data, (start, end) => {
    const beginsHere = start === 0 ? hostAnchored || leftAnchored : data[start - 1] !== '*'
    const endsHere = end === data.length ? rightAnchored : data[end] !== '*'
    if (beginsHere && endsHere) words.push(hash(data, start, end))
  })
  return words.filter(word => !COMMON_WORDS.includes(word))
}

/** For each filter, the keys that it is filed under. */
function chooseKeys(filters: readonly ParsedFilter[]): number[][] {
  const words = filters.map(filter => (filter.host ? [] : wordsOf(filter)))
  const uses = new Map<number, number>()
  for (const word of words.flat()) uses.set(word, (uses.get(word) ?? 0) + 1)

  return filters.map(({ host, options }, number) => {
    if (host) return [hash(host)]
    const [rarest] = words[number]!.sort((a, b) => uses.get(a)! - uses.get(b)!)
    if (rarest !== undefined) return [rarest]
    return options?.domains?.map(domain => hash(domain)) ?? [ANY_REQUEST]
  })
}

/** The first row of each bucket, for about two rules in a bucket. */
function layOutBuckets(keys: readonly number[]): Uint32Array<ArrayBuffer> {
  const buckets = new Uint32Array(2 ** Math.floor(Math.log2(keys.length + 1)) + 1)
  for (const key of keys) buckets[bucketOf(key, buckets) + 1]!++
  for (let bucket = 1; bucket < buckets.length; bucket++) buckets[bucket]! += buckets[bucket - 1]!
  return buckets
}

const anchorsOf = ({ hostAnchored, leftAnchored, rightAnchored }: ParsedFilter): number =>
  (hostAnchored ? HOST_ANCHORED : 0) |
  (leftAnchored ? LEFT_ANCHORED : 0) |
  (rightAnchored ? RIGHT_ANCHORED : 0)

function pack(filters: readonly ParsedFilter[]): FilterIndex {
  const keys = chooseKeys(filters)
  const buckets = layOutBuckets(keys.flat())
  const nextRows = buckets.slice()
  const rules = new Uint32Array(buckets.at(-1)! * ROW)
  const options: FilterOptions[] = [{}]
  const optionNumbers = new Map<string | undefined, number>([[undefined, 0]])
  let patternEnd = 0

  for (const [number, filter] of filters.entries()) {
    const name = filter.options && JSON.stringify(filter.options)
    if (!optionNumbers.has(name)) optionNumbers.set(name, options.push(filter.options!) - 1)
    patternEnd += filter.data.length
    for (const key of keys[number]!) {
      const row = nextRows[bucketOf(key, buckets)]!++ * ROW
      rules[row + KEY] = key
      rules[row + PATTERN_START] = patternEnd - filter.data.length
      rules[row + PATTERN_END] = patternEnd
      rules[row + OPTIONS_AND_ANCHORS] = (optionNumbers.get(name)! << ANCHOR_BITS) | anchorsOf(filter)
    }
  }
  const patterns = new TextEncoder().encode(filters.map(({ data }) => data).join(''))
  return { rules, buckets, patterns, options }
}

/** An address has no other characters, and each of these is one byte. */
const ASCII = /^[ -~]*$/

/** Makes the store of these lists. The large ones take a good part of a second: do it in a thread of its own. */
export function parse(...lists: string[]): FilterStore {
  const filters = lists
    .flatMap(list => list.split('\n'))
    .map(parseFilter)
    .filter((filter): filter is ParsedFilter => filter !== undefined && ASCII.test(filter.data))
  return {
    filters: pack(filters.filter(filter => !filter.isException)),
    exceptionFilters: pack(filters.filter(filter => filter.isException)),
  }
}
