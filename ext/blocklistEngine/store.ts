/**
 * The shape of the index. An object for each of 100,000 rules would take over 100 MB, so rules are rows of numbers,
 * which also pass from one thread to another without being copied.
 *
 * Each rule is filed under the hash of something that every request it matches must have: its host, else its rarest
 * word, else each page that it is limited to. A request looks only at the rules filed under its own hosts and words.
 */
import type { FilterOptions } from './options.ts'

export interface FilterIndex {
  /** Rows of `ROW` numbers, ordered by bucket. */
  rules: Uint32Array<ArrayBuffer>
  /** The first row of each bucket, and at the end the number of rows. The buckets are a power of two. */
  buckets: Uint32Array<ArrayBuffer>
  /** All patterns, one after the other. */
  patterns: Uint8Array<ArrayBuffer>
  /** Rules with equal options share them. */
  options: FilterOptions[]
}

export interface FilterStore {
  filters: FilterIndex
  exceptionFilters: FilterIndex
}

/** The columns of a row. */
export const KEY = 0
export const PATTERN_START = 1
export const PATTERN_END = 2
/** The number of the options, shifted past the anchors' bits. */
export const OPTIONS_AND_ANCHORS = 3
export const ROW = 4

export const HOST_ANCHORED = 1
export const LEFT_ANCHORED = 2
export const RIGHT_ANCHORED = 4
export const ANCHOR_BITS = 3

/** The key of rules that any request may match. */
export const ANY_REQUEST = 0

export const bucketOf = (key: number, buckets: Uint32Array): number =>
  (key ^ (key >>> 16)) & (buckets.length - 2)

/** FNV-1a. Two texts with the same hash cost a comparison, never a wrong answer. */
export function hash(text: string, start = 0, end = text.length): number {
  let sum = 0x811c9dc5
  for (let at = start; at < end; at++) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193)
  // Small enough for V8 to keep it in a register.
  return sum >>> 2
}

const isLetterOrDigit = (code: number) => (code >= 97 && code <= 122) || (code >= 48 && code <= 57)

/** Calls back with each run of small letters and digits. */
export function forEachWord(text: string, visit: (start: number, end: number) => void): void {
  let start = 0
  for (let at = 0; at <= text.length; at++) {
    if (at < text.length && isLetterOrDigit(text.charCodeAt(at))) continue
    if (at > start) visit(start, at)
    start = at + 1
  }
}

/** What to name as transferred when a store is posted to another thread. */
export const buffersOf = ({ filters, exceptionFilters }: FilterStore): ArrayBuffer[] =>
  [filters, exceptionFilters].flatMap(({ rules, buckets, patterns }) => [
    rules.buffer,
    buckets.buffer,
    patterns.buffer,
  ])
