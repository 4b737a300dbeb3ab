import { fuzzyScore } from '../../ext/fuzzyScore.ts'
import type { Place, PlaceSearchOptions } from '../../messages/places/places.ts'
import { best, calculateHistoryScore } from './historyScore.ts'
import { type Block, findFirst, type PlaceList, searchedPart } from './placeList.ts'
import { searchFormatURL } from './searchText.ts'

const DEFAULT_LIMIT = 100
const FUZZY_THRESHOLD = 0.3
const FUZZY_ADDRESS_LENGTH = 100
const FUZZY_TITLE_LENGTH = 50

interface Query {
  text: string
  words: readonly string[]
  /** Asked before the text is looked at. */
  isWanted(place: Place): boolean
  /** As long as it was typed. */
  length: number
}

interface Match {
  place: Place
  boost: number
}

const itemMatchesTags = ({ tags }: Place, wanted: readonly string[]): boolean =>
  wanted.every(start => tags.some(tag => tag.startsWith(start)))

/** How much a match lifts a place's history score; nothing when the line does not hold the query. */
function boostOf(line: string, { text, words, length }: Query): number | undefined {
  const position = line.indexOf(text)
  if (position === 0) return Math.min(2.5 * length, 10)
  if (position > 0) return 0.4 + 0.075 * length
  if (words.every(word => line.includes(word))) return 0.125 * words.length + 0.02 * length
  return undefined
}

function fuzzyBoostOf(line: string, addressLength: number, { text }: Query): number | undefined {
  const address = line.slice(0, Math.min(addressLength, FUZZY_ADDRESS_LENGTH))
  const title = line.slice(addressLength + 1, addressLength + 1 + FUZZY_TITLE_LENGTH)
  const score = Math.max(fuzzyScore(address, text), fuzzyScore(title, text))
  return score > FUZZY_THRESHOLD ? 0.33 * score : undefined
}

/**
 * The word of a query that comes last in a block, and where. No line before it can hold all words, and a block that
 * lacks one (-1) holds no match at all.
 */
function findLatest(block: Block, words: readonly string[]): { hit: number; word: string } {
  let latest = { hit: -1, word: '' }
  for (const word of words) {
    const hit = findFirst(block, word)
    if (hit < 0) return { hit, word }
    if (hit > latest.hit) latest = { hit, word }
  }
  return latest
}

/**
 * Goes from hit to hit of one word. In between it looks only at fresh places: fuzzy matching takes long and finds
 * much, which is worth it for pages that the user has in mind.
 */
function findMatches(block: Block, query: Query, now: number): Match[] {
  const matches: Match[] = []
  let { hit, word } = findLatest(block, query.words)
  let start = 0
  for (let index = 0; index < block.places.length; index++) {
    const end = start + block.lineLengths[index]!
    const isHit = hit >= 0 && hit < end
    const isFuzzy = block.freshUntil[index]! > now
    if ((isHit || isFuzzy) && query.isWanted(block.places[index]!)) {
      const line = searchedPart(block.text.slice(start, end))
      let boost = isHit ? boostOf(line, query) : undefined
      if (isFuzzy) boost ??= fuzzyBoostOf(line, block.addressLengths[index]!, query)
      if (boost !== undefined) matches.push({ place: block.places[index]!, boost })
    }
    if (isHit) hit = block.text.indexOf(word, end)
    start = end
  }
  return matches
}

/** The places whose address, title or tags match a text in lower case, best first. */
export function searchPlaces(
  list: PlaceList,
  typed: string,
  { searchBookmarks = false, limit, newestFirst = false, tags = [] }: PlaceSearchOptions,
  now: number,
): Place[] {
  const text = searchFormatURL(typed)
  // A text that begins with its question mark asks for nothing; "https://" alone asks for everything.
  if (text === '' && typed.trimStart().startsWith('?')) return []

  const query: Query = {
    text,
    words: typed.includes(' ') ? text.split(' ') : [text],
    isWanted: place => (!searchBookmarks || place.isBookmarked) && itemMatchesTags(place, tags),
    length: typed.length,
  }
  const wanted = limit || DEFAULT_LIMIT
  // The list is in the order of the history score: what comes after twice as many is hardly better.
  const enough = newestFirst ? Number.POSITIVE_INFINITY : 2 * wanted + 1
  const matches: Match[] = []
  for (const block of list.blocks) {
    matches.push(...findMatches(block, query, now))
    if (matches.length >= enough) break
  }

  const score = newestFirst
    ? ({ place }: Match) => place.lastVisit
    : ({ place, boost }: Match) => calculateHistoryScore(place, boost)
  return best(matches.slice(0, enough), wanted, score).map(({ place }) => place)
}
