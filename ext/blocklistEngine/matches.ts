import { findHost, separatorCharacters } from './hosts.ts'
import { matchOptions, type RequestContext } from './options.ts'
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

/** An address can have megabytes, and all pages wait while it is judged. */
const LONGEST_ADDRESS = 8192
const LONGEST_HOST = 255

const WILDCARD = '*'.charCodeAt(0)
const PLACEHOLDER = '^'.charCodeAt(0)

/** What is worked out once for all rules. */
interface Request {
  url: string
  host: string
  /** Where the labels of the host begin in the address. */
  labels: number[]
  keys: Set<number>
  context: RequestContext
}

function labelsOf(host: string): number[] {
  const labels = [0]
  for (let dot = host.indexOf('.'); dot >= 0; dot = host.indexOf('.', dot + 1)) labels.push(dot + 1)
  return labels
}

/** "ads.com." is the same server as "ads.com". */
function withoutFinalDot(url: string): string {
  const [, hostEnd] = findHost(url)
  return url[hostEnd - 1] === '.' ? url.slice(0, hostEnd - 1) + url.slice(hostEnd) : url
}

function describe(address: string, context: RequestContext): Request {
  const url = withoutFinalDot(address.slice(0, LONGEST_ADDRESS).toLowerCase())
  const [hostStart, hostEnd] = findHost(url)
  const host = url.slice(hostStart, hostEnd).slice(0, LONGEST_HOST)
  const { domain = '' } = context
  const labels = labelsOf(host)
  const keys = new Set<number>()
  for (const label of labels) keys.add(hash(host, label))
  forEachWord(url, (start, end) => keys.add(hash(url, start, end)))
  for (const label of labelsOf(domain)) keys.add(hash(domain, label))
  keys.add(ANY_REQUEST)
  return { url, host, labels: labels.map(label => hostStart + label), keys, context }
}

/**
 * Whether the rule's pattern matches the address from `start` on. Only the last wildcard is ever taken back, so a
 * hundred of them cost no more than one.
 */
function matchesFrom({ rules, patterns }: FilterIndex, row: number, url: string, start: number): boolean {
  const anchors = rules[row + OPTIONS_AND_ANCHORS]!
  const end = rules[row + PATTERN_END]!
  let inPattern = rules[row + PATTERN_START]!
  let inUrl = start
  // A pattern without an anchor at its start is one with a wildcard there.
  let afterWildcard = anchors & (HOST_ANCHORED | LEFT_ANCHORED) ? -1 : inPattern
  let wildcardEnd = start

  for (;;) {
    if (inPattern === end) {
      if (!(anchors & RIGHT_ANCHORED) || inUrl === url.length) return true
    } else {
      const wanted = patterns[inPattern++]
      if (wanted === WILDCARD) {
        afterWildcard = inPattern
        wildcardEnd = inUrl
        continue
      }
      if (inUrl === url.length) {
        if (wanted === PLACEHOLDER) continue
      } else if (
        wanted === PLACEHOLDER ? separatorCharacters.includes(url[inUrl]!) : wanted === url.charCodeAt(inUrl)
      ) {
        inUrl++
        continue
      }
    }
    if (afterWildcard < 0 || wildcardEnd === url.length) return false
    inPattern = afterWildcard
    inUrl = ++wildcardEnd
  }
}

function matchesRule(index: FilterIndex, row: number, { url, host, labels, context }: Request): boolean {
  const optionsAndAnchors = index.rules[row + OPTIONS_AND_ANCHORS]!
  const matchesPattern =
    optionsAndAnchors & HOST_ANCHORED
      ? labels.some(label => matchesFrom(index, row, url, label))
      : matchesFrom(index, row, url, 0)
  return matchesPattern && matchOptions(index.options[optionsAndAnchors >>> ANCHOR_BITS]!, context, host)
}

function matchesFilters(index: FilterIndex, request: Request): boolean {
  const { rules, buckets } = index
  for (const key of request.keys) {
    const bucket = bucketOf(key, buckets)
    const end = buckets[bucket + 1]! * ROW
    for (let row = buckets[bucket]! * ROW; row < end; row += ROW) {
      if (rules[row + KEY] === key && matchesRule(index, row, request)) return true
    }
  }
  return false
}

/** Whether a rule blocks the address and no exception frees it. */
export function matches(store: FilterStore, url: string, context: RequestContext): boolean {
  const request = describe(url, context)
  return matchesFilters(store.filters, request) && !matchesFilters(store.exceptionFilters, request)
}
