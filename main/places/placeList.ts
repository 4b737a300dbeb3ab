import type { Place } from '../../messages/places/places.ts'
import { best, calculateHistoryScore } from './historyScore.ts'
import { searchFormatTitle, searchFormatURL } from './searchText.ts'

const BLOCK_SIZE = 256
const DAY = 24 * 60 * 60 * 1000

/**
 * A stretch of the list. The search texts of its places stand in one string, a line for each, because one search of
 * a long string is many times faster than a search of each place. A change rewrites only its block.
 */
export interface Block {
  places: Place[]
  /**
   * The lines: address, title and tags as the history search compares them, and after a tab, for the text search
   * alone, the query of the address.
   */
  text: string
  lineLengths: number[]
  /** How much of each line is the address. */
  addressLengths: number[]
  /** How long each place is fresh in the user's mind. Here, because a search asks it of all of them. */
  freshUntil: number[]
  /** A text that was looked for in vain. While a word is being typed, this leaves ever fewer blocks to look at. */
  lacks?: string
}

interface Entry {
  place: Place
  line: string
  addressLength: number
}

function createEntry(place: Place): Entry {
  const url = searchFormatURL(place.url)
  const title = place.title === place.url ? '' : ` ${searchFormatTitle(place.title)}`
  const tags = place.tags.length === 0 ? '' : ` ${searchFormatTitle(place.tags.join(' '))}`
  const queryStart = place.url.indexOf('?')
  const query = queryStart < 0 ? '' : `\t${place.url.slice(queryStart).toLowerCase()}`
  return { place, line: `${url}${title}${tags}${query}\n`, addressLength: url.length }
}

const freshUntil = ({ lastVisit, visitCount }: Place): number => lastVisit + (visitCount > 2 ? 7 : 1) * DAY

const createBlock = (entries: readonly Entry[]): Block => ({
  places: entries.map(({ place }) => place),
  text: entries.map(({ line }) => line).join(''),
  lineLengths: entries.map(({ line }) => line.length),
  addressLengths: entries.map(({ addressLength }) => addressLength),
  freshUntil: entries.map(({ place }) => freshUntil(place)),
})

function entriesOf({ places, text, lineLengths, addressLengths }: Block): Entry[] {
  let start = 0
  return places.map((place, index) => {
    const line = text.slice(start, start + lineLengths[index]!)
    start += line.length
    return { place, line, addressLength: addressLengths[index]! }
  })
}

/** Replaces the entry at an index, or adds one when the index is the block's end. */
function setEntry(block: Block, index: number, { place, line, addressLength }: Entry): void {
  let start = 0
  for (let before = 0; before < index; before++) start += block.lineLengths[before]!
  block.text = block.text.slice(0, start) + line + block.text.slice(start + (block.lineLengths[index] ?? 0))
  block.places[index] = place
  block.lineLengths[index] = line.length
  block.addressLengths[index] = addressLength
  block.freshUntil[index] = freshUntil(place)
  block.lacks = undefined
}

/** What the history search looks at in a line. */
export function searchedPart(line: string): string {
  const end = line.indexOf('\t')
  return end < 0 ? line : line.slice(0, end)
}

/** Where a text stands first in a block; -1 when it does not. */
export function findFirst(block: Block, text: string): number {
  if (block.lacks !== undefined && text.includes(block.lacks)) return -1
  const position = block.text.indexOf(text)
  if (position < 0) block.lacks = text
  return position
}

/**
 * All places in memory, without their page texts. They stand in the order of their history score at the latest
 * `sort`; searches that have found enough stop early and rely on it.
 */
export class PlaceList {
  blocks: Block[] = []
  highestId = 0
  #blockOf = new Map<string, Block>()

  constructor(places: readonly Place[]) {
    this.#build(places.map(createEntry))
  }

  get size(): number {
    return this.#blockOf.size
  }

  get(url: string): Place | undefined {
    return this.#blockOf.get(url)?.places.find(place => place.url === url)
  }

  all(): Place[] {
    return ([] as Place[]).concat(...this.blocks.map(({ places }) => places))
  }

  /** The places with a text in lower case, without accents, somewhere in their address, title or tags. */
  holding(text: string): Place[] {
    const found: Place[] = []
    for (const block of this.blocks) {
      let end = 0
      let hit = findFirst(block, text)
      for (let index = 0; hit >= 0; index++) {
        end += block.lineLengths[index]!
        if (hit >= end) continue
        found.push(block.places[index]!)
        hit = block.text.indexOf(text, end)
      }
    }
    return found
  }

  /** Puts a place where its address already stands, or at the end. */
  put(place: Place): void {
    const block = this.#blockOf.get(place.url) ?? this.#blockWithRoom()
    const index = block.places.findIndex(({ url }) => url === place.url)
    setEntry(block, index < 0 ? block.places.length : index, createEntry(place))
    this.#blockOf.set(place.url, block)
    this.highestId = Math.max(this.highestId, place.id)
  }

  remove(places: readonly Place[]): void {
    const urls = new Set(places.map(({ url }) => url))
    const changed = new Set(places.map(({ url }) => this.#blockOf.get(url)))
    for (const block of changed) {
      if (block)
        Object.assign(block, createBlock(entriesOf(block).filter(({ place }) => !urls.has(place.url))))
    }
    for (const url of urls) this.#blockOf.delete(url)
  }

  sort(): void {
    this.#build(this.blocks.flatMap(entriesOf))
  }

  #blockWithRoom(): Block {
    const last = this.blocks.at(-1)
    if (last && last.places.length < BLOCK_SIZE) return last
    const block = createBlock([])
    this.blocks.push(block)
    return block
  }

  #build(entries: readonly Entry[]): void {
    const sorted = best(entries, Number.POSITIVE_INFINITY, ({ place }) => calculateHistoryScore(place))
    this.blocks = []
    this.#blockOf.clear()
    for (let start = 0; start < sorted.length; start += BLOCK_SIZE) {
      const block = createBlock(sorted.slice(start, start + BLOCK_SIZE))
      this.blocks.push(block)
      for (const { id, url } of block.places) {
        this.#blockOf.set(url, block)
        this.highestId = Math.max(this.highestId, id)
      }
    }
  }
}
