import { join } from 'node:path'
import { openDatabase, type PlaceDraft } from '../../main/places/database.ts'

const DAY = 24 * 60 * 60 * 1000
const BATCH = 500
const TEXT_LENGTH = 6800
const VOCABULARY = 40_000

const mostFrequent = `the of and to a in is that for it as was with be by on not he his but at are this have from or had
  an they which one you were all her she there would their we him been has when who will no more if out so up said what
  its about than into them can only other time new some could these two may first then do any like my now over such our
  man me even most made after also did many off before must well back through years where much your way down should
  because long each just state those people too mr how little good world make very year still see own work men day`
const syllables = `ba be bi bo bu ca ce co da de di do fa fe fi ga go gu ha he hi ho ja jo ka ke ki la le li lo lu ma me
  mi mo na ne ni no pa pe pi po ra re ri ro sa se si so ta te ti to tu va ve vi wa we za ze ing er ed ly tion ment`

export interface Random {
  /** From 0 to just below 1, the same row of numbers in every run. */
  next(): number
  /** A whole number below a limit. */
  below(limit: number): number
}

export function seededRandom(seed: number): Random {
  let state = seed
  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  return { next, below: limit => Math.floor(next() * limit) }
}

/** Words as often as they stand in real texts: the second half as often as the first, the third a third as often. */
function createWords({ next, below }: Random): () => string {
  const parts = syllables.split(/\s+/)
  const words = new Set(mostFrequent.split(/\s+/))
  while (words.size < VOCABULARY) {
    words.add(Array.from({ length: 2 + below(3) }, () => parts[below(parts.length)]).join(''))
  }
  const ranked = [...words]
  return () => ranked[Math.floor(ranked.length ** next()) - 1]!
}

/** An endless history, the same in every run. */
export function* createHistory(
  now: number,
  bookmarkShare = 0.02,
): Generator<PlaceDraft & { extractedText: string }> {
  const random = seededRandom(1)
  const word = createWords(random)
  const several = (count: number) => Array.from({ length: count }, word)
  const sites = several(3000)
  for (let number = 1; ; number++) {
    const site = sites[Math.floor(sites.length ** random.next()) - 1]!
    const title = several(3 + random.below(6))
    const text: string[] = []
    for (let length = 0; length < TEXT_LENGTH; length += text.at(-1)!.length + 1) text.push(word())
    const isBookmarked = random.next() < bookmarkShare
    yield {
      url: `https://www.${site}.com/${word()}/${title.slice(0, 4).join('-')}-${number}`,
      title: `${title.join(' ')} | ${site}`,
      visitCount: Math.ceil(1 / (random.next() + 1e-4) ** 0.6),
      lastVisit: now - random.below(41 * DAY),
      isBookmarked,
      tags: isBookmarked ? [sites[random.below(50)]!, sites[random.below(50)]!] : [],
      extractedText: text.join(' '),
    }
  }
}

/** Fills a profile that has no history yet. Gives what it stored, without the texts. */
export function fillProfile(userDataPath: string, count: number, bookmarkShare?: number): PlaceDraft[] {
  const history = createHistory(Date.now(), bookmarkShare)
  const database = openDatabase(join(userDataPath, 'browsingData2.sqlite'))
  const stored: PlaceDraft[] = []
  while (stored.length < count) {
    database.transaction(() => {
      for (let left = BATCH; left > 0; left--) stored.push(database.save(history.next().value))
    })
  }
  database.close()
  return stored
}
