import type { Place, RankedTag } from '../../messages/places/places.ts'
import { best } from './historyScore.ts'
import { tokenize } from './tokenize.ts'

const DAY = 24 * 60 * 60 * 1000
const genericTokens = new Set(['http', 'htps', 'www', 'com', 'net', 'html', 'pdf', 'file'])

type Counts = Map<string, number>

/** Counts never fall below 0, and an entry stays: the order of the first appearance decides between equals. */
function count(counts: Counts, key: string, change: 1 | -1): void {
  counts.set(key, Math.max((counts.get(key) ?? 0) + change, 0))
}

function countsOf(table: Map<string, Counts>, key: string): Counts {
  const counts = table.get(key) ?? new Map()
  table.set(key, counts)
  return counts
}

/** The page that the browser's own viewers show stands in their address. */
function shownAddress(url: string): URL | undefined {
  if (!URL.canParse(url)) return undefined
  const address = new URL(url)
  const isViewer = url.startsWith('file://') || url.startsWith('zuli://')
  const shown = isViewer && address.searchParams.get('url')
  if (!shown) return address
  return URL.canParse(shown) ? new URL(shown) : undefined
}

/** The words that tell what a page is about, each once. */
function getPageTokens({ url, title }: Place): string[] {
  const address = shownAddress(url)
  const host = address?.hostname.split('.').slice(0, -1) ?? []
  const path = address?.pathname.split('/').filter(segment => segment.length > 1) ?? []
  const isAddress = /^(https?|file):\/\//.test(title)
  const text = [isAddress ? '' : title, ...host, ...path.slice(0, 2)].join(' ')
  return [...new Set(tokenize(text))].filter(token => token.length > 2 && !genericTokens.has(token))
}

const firstWord = (tag: string): string => tokenize(tag)[0] ?? ''

/** Which words go with which tags, and which tags go together, over all tagged bookmarks. */
export class TagIndex {
  #termDocCounts: Counts = new Map()
  #termTags = new Map<string, Counts>()
  #tagTagMap = new Map<string, Counts>()
  #tagCounts: Counts = new Map()
  #tagUpdateTimes = new Map<string, number>()
  /** Similar bookmarks are looked for at every letter typed: the words of a page are taken apart once. */
  #pageTokens = new WeakMap<Place, string[]>()

  addPage(place: Place): void {
    this.#countPage(place, 1)
    if (!place.isBookmarked) return
    for (const tag of place.tags) {
      this.#tagUpdateTimes.set(tag, Math.max(this.#tagUpdateTimes.get(tag) ?? 0, place.lastVisit))
    }
  }

  removePage(place: Place): void {
    this.#countPage(place, -1)
  }

  /** All tags that go with the words of a page, best first. */
  getAllTagsRanked(place: Place): RankedTag[] {
    const tokens = this.#tokensOf(place)
    const tags = new Set(tokens.flatMap(token => [...(this.#termTags.get(token)?.keys() ?? [])]))
    const ranked = [...tags].map(tag => ({ tag, value: this.#fit(tokens, tag, firstWord(tag)) }))
    return ranked.sort((a, b) => b.value - a.value)
  }

  getSuggestedTags(place: Place): string[] {
    return this.getAllTagsRanked(place)
      .slice(0, 3)
      .filter(({ value }) => value > 0.66)
      .map(({ tag }) => tag)
  }

  /** The bookmarks that could carry all of the tags as well, best first. */
  getSuggestedItemsForTags(places: readonly Place[], tags: readonly string[]): Place[] {
    // Most letters typed leave a tag that is not whole yet.
    if (!tags.every(tag => this.#tagCounts.has(tag))) return []
    const wanted = [...new Set(tags)].map(tag => ({ tag, word: firstWord(tag) }))
    const similar = new Map<Place, number>()
    for (const place of places) {
      if (!place.isBookmarked || tags.every(tag => place.tags.includes(tag))) continue
      const values = wanted.map(({ tag, word }) => this.#fit(this.#tokensOf(place), tag, word))
      if (values.some(value => value < 1.1)) continue
      similar.set(
        place,
        values.reduce((sum, value) => sum + value, 0),
      )
    }
    return best(similar.keys(), 20, place => similar.get(place)!)
  }

  /** The tags that go together with all given ones, best first; all tags when none is given. */
  autocompleteTags(tags: readonly string[], now: number): string[] {
    const scoreOf = (tag: string): number => {
      const together = tags.map(other => this.#tagTagMap.get(other)?.get(tag) ?? 0)
      const age = (now - this.#tagUpdateTimes.get(tag)!) / (14 * DAY)
      return (
        together.reduce((product, pages) => product * pages, this.#tagCounts.get(tag)!) * Math.max(1, 2 - age)
      )
    }
    const candidates = [...this.#tagCounts.keys()].filter(tag => scoreOf(tag) > 0)
    return best(candidates, Number.POSITIVE_INFINITY, scoreOf)
  }

  /** How well a tag goes with the words of a page; better when the tag's own word is among them. */
  #fit(tokens: readonly string[], tag: string, word: string): number {
    if (this.#tagCounts.get(tag)! < 2) return 0
    let [score, documents, terms] = [0, 0, 0]
    for (const token of tokens) {
      const together = this.#termTags.get(token)?.get(tag)
      if (together === undefined) continue
      const pages = this.#termDocCounts.get(token) ?? 0
      score += (together / (pages || 1)) ** 2 * (0.85 + 0.1 * Math.sqrt(pages))
      documents += together
      terms += 1
    }
    if (documents < 2 || terms < 2) return 0
    return tokens.includes(word) ? 1.5 * score : score
  }

  /** Only tagged bookmarks count, on their way in as on their way out. */
  #countPage(place: Place, change: 1 | -1): void {
    if (!place.isBookmarked || place.tags.length === 0) return
    for (const token of this.#tokensOf(place)) {
      count(this.#termDocCounts, token, change)
      for (const tag of place.tags) count(countsOf(this.#termTags, token), tag, change)
    }
    for (const tag of place.tags) {
      count(this.#tagCounts, tag, change)
      for (const other of place.tags) {
        if (other !== tag) count(countsOf(this.#tagTagMap, tag), other, change)
      }
    }
  }

  #tokensOf(place: Place): string[] {
    const tokens = this.#pageTokens.get(place) ?? getPageTokens(place)
    this.#pageTokens.set(place, tokens)
    return tokens
  }
}
