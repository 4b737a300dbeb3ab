import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startBrowser } from '../test/support/browser.ts'
import { fillProfile, seededRandom } from './places/history.ts'
import { reportTimes } from './support/figures.ts'
import { stopwatch, timeKeys } from './support/stopwatch.ts'

const PLACES = 100_000
const BOOKMARKS = 4000
const QUERIES = 100
const TAG_QUERIES = 30
const AIM = 50
const LONGEST_QUERY = 12

const userDataPath = mkdtempSync(join(tmpdir(), 'corvella-searchbar-'))
process.on('exit', () => rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5 }))

console.log(`Filling a profile with ${PLACES} places …`)
const known = fillProfile(userDataPath, PLACES, BOOKMARKS / PLACES)
const random = seededRandom(3)

/** What a user types to find a page again: the beginning of its address, or a word of its title. */
function createQuery(): string {
  const { url, title } = known[random.below(known.length)]!
  const text = random.next() < 0.5 ? url.replace('https://www.', '') : title.split(' ')[random.below(3)]!
  return text.slice(0, LONGEST_QUERY)
}

const browser = await startBrowser({ userDataPath, settings: { searchEngine: { name: 'Google' } } })
await browser.until(`corvellaWindow.endpoint.invoke('placesRequest', { action: 'searchPlaces', text: 'the' })
  .then(found => found.length > 0)`)
await browser.evaluate(stopwatch('[data-plugin="places"], [data-plugin="bangs"], .top-answer-area'))

/** Types a text behind what stands in the field, and gives the time of each letter. */
async function timeLetters(text: string): Promise<number[]> {
  const times = await timeKeys(browser, text)
  browser.press('ctrl+a', 'BackSpace')
  await browser.until(`document.getElementById('tab-editor-input').value === ''`)
  return times
}

const ofPlaces: number[] = []
for (let query = 0; query < QUERIES; query++) ofPlaces.push(...(await timeLetters(createQuery())))
reportTimes('key press to drawn rows', ofPlaces, AIM)

const tags = known.flatMap(place => place.tags)
const ofTags: number[] = []
for (let query = 0; query < TAG_QUERIES; query++) {
  browser.press('ctrl+shift+b')
  await browser.until(`document.getElementById('bookmark-tag-bar')`)
  ofTags.push(...(await timeLetters(`#${tags[random.below(tags.length)]} `)))
}
reportTimes(`the same in the tag filter, ${BOOKMARKS} bookmarks`, ofTags, AIM)
await browser.close()
