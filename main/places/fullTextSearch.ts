import { setImmediate as giveWay } from 'node:timers/promises'
import type { FoundPlace, Place } from '../../messages/places/places.ts'
import type { PlacesDatabase } from './database.ts'
import { best, calculateHistoryScore } from './historyScore.ts'
import type { PlaceList } from './placeList.ts'
import { createSnippet } from './snippet.ts'
import { tokenize } from './tokenize.ts'

const MAX_PLACES = 100

// Okapi BM25
const K1 = 1.5
const B = 0.75
const AVERAGE_LENGTH = 500

const NEAR = 50
const MAX_PROXIMITY_BOOST = 7.5

/** The places that hold every token, in their text or inside a word of their address, title or tags. */
function fullTextQuery(list: PlaceList, database: PlacesDatabase, tokens: readonly string[]) {
  const tokenMatchCounts = new Map<string, number>()
  /** For each id, how many of the tokens so far its place holds; one that lacks a token falls behind for good. */
  const held = new Uint16Array(list.highestId + 1)
  for (const [index, token] of [...new Set(tokens)].entries()) {
    let isHeld = false
    const hold = (id: number): void => {
      if (held[id] !== index) return
      held[id] = index + 1
      isHeld = true
    }
    const ids = database.idsWithToken(token)
    tokenMatchCounts.set(token, ids.length)
    ids.forEach(hold)
    for (const { id } of list.holding(token)) hold(id)
    if (!isHeld) return { places: [], tokenMatchCounts }
  }

  const places: Place[] = []
  for (const block of list.blocks) {
    for (const place of block.places) if (held[place.id] === tokenMatchCounts.size) places.push(place)
  }
  return { places: best(places, MAX_PLACES, place => calculateHistoryScore(place)), tokenMatchCounts }
}

/** Rewards words of the query that stand close together. */
function proximityBoost(positions: readonly number[]): number {
  let boost = 0
  for (let index = 1; index < positions.length; index++) {
    const distance = positions[index]! - positions[index - 1]!
    if (distance < NEAR) boost += (NEAR - distance) ** 2 * 0.000075
    if (distance === 1) boost += 0.05
  }
  return Math.min(boost, MAX_PROXIMITY_BOOST)
}

/** Okapi BM25: what the words of a query tell about a page, each by how rare it is and how often it stands there. */
function relevance(
  frequencies: ReadonlyMap<string, number>,
  rarities: ReadonlyMap<string, number>,
  tokens: readonly string[],
  pageLength: number,
): number {
  const lengthFactor = K1 * (1 - B + (B * pageLength) / AVERAGE_LENGTH)
  return tokens.reduce((sum, token) => {
    const frequency = frequencies.get(token)!
    return sum + (rarities.get(token)! * frequency * (K1 + 1)) / (frequency + lengthFactor)
  }, 0)
}

/**
 * The places whose page text holds the words of a query, best first, each with the passage that fits. Reading a hundred
 * texts takes long: between two of them the requests that have come in meanwhile are answered.
 */
export async function fullTextPlacesSearch(
  list: PlaceList,
  withDatabase: <Result>(work: (database: PlacesDatabase) => Result) => Result,
  query: string,
): Promise<FoundPlace[]> {
  const tokens = tokenize(query)
  if (tokens.length === 0) return []
  const { places, tokenMatchCounts } = withDatabase(database => fullTextQuery(list, database, tokens))
  const rarities = new Map(
    [...tokenMatchCounts].map(([token, count]) => [
      token,
      Math.log((list.size - count + 0.5) / (count + 0.5) + 1),
    ]),
  )

  const found: { place: FoundPlace; score: number }[] = []
  for (const place of places) {
    await giveWay()
    const text = withDatabase(database => database.text(place.id))
    const pageTokens = tokenize(text)
    const frequencies = new Map(tokens.map(token => [token, 0]))
    const positions: number[] = []
    for (const [position, token] of [...pageTokens, ...tokenize(place.title)].entries()) {
      const frequency = frequencies.get(token)
      if (frequency === undefined) continue
      frequencies.set(token, frequency + 1)
      for (const queryToken of tokens) if (queryToken === token) positions.push(position)
    }
    const boost = proximityBoost(positions) + relevance(frequencies, rarities, tokens, pageTokens.length)
    found.push({
      place: { ...place, ...createSnippet(text, query) },
      score: calculateHistoryScore(place, boost),
    })
  }
  // One of those requests can have deleted a place.
  return found
    .sort((a, b) => b.score - a.score)
    .map(({ place }) => place)
    .filter(({ url }) => list.get(url))
}
