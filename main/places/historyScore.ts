import type { Place } from '../../messages/places/places.ts'

const SHORT_URL = 20

/** Orders all history answers: by the number of visits first, by the latest visit second. */
export function calculateHistoryScore(place: Place, boost = 0): number {
  let score = place.lastVisit * (1 + 0.036 * Math.sqrt(place.visitCount))
  if (place.url.length < SHORT_URL) score += (30 - place.url.length) * 2500
  return score + score * boost
}

/** The `limit` items with the highest scores, best first; equal ones keep their order. */
export function best<Item>(items: Iterable<Item>, limit: number, score: (item: Item) => number): Item[] {
  const ranked: { item: Item; score: number }[] = []
  let threshold = Number.NEGATIVE_INFINITY

  function sort(): void {
    ranked.sort((a, b) => b.score - a.score)
    if (ranked.length < limit) return
    ranked.length = limit
    threshold = ranked[limit - 1]!.score
  }

  for (const item of items) {
    const value = score(item)
    // Most items lose here: a common word is found in most of the history.
    if (value <= threshold) continue
    ranked.push({ item, score: value })
    if (ranked.length >= 2 * limit) sort()
  }
  sort()
  return ranked.map(({ item }) => item)
}
