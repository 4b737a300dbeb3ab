import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { startPlaces } from '../main/places/index.ts'
import { createHistory, fillProfile, seededRandom } from './places/history.ts'
import { report, reportTimes } from './support/figures.ts'

const workerFile = new URL('../dist/placesWorker.js', import.meta.url)
const PLACES = 100_000
const QUERIES = 100

const folder = mkdtempSync(join(tmpdir(), 'corvella-places-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true }))

async function time(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

console.log(`Filling a profile with ${PLACES} places …`)
const known = fillProfile(folder, PLACES)
console.log(`${Math.round(statSync(join(folder, 'browsingData2.sqlite')).size / 1e6)} MB on the disk`)

const random = seededRandom(2)
const anyPlace = () => known[random.below(known.length)]!
/** One to three words of a title, which are as common or rare as all others. */
const anyWords = () => {
  const words = anyPlace().title.split(' ')
  const start = random.below(words.length - 3)
  return words.slice(start, start + 1 + random.below(3)).join(' ')
}

let places!: ReturnType<typeof startPlaces>
const ready = await time(async () => {
  places = startPlaces(folder, { workerFile })
  await places.request('getPlace', { pageData: { url: '' } })
})
report('service ready after its start', ready, 2000, ' ms')

const typing: number[] = []
for (let query = 0; query < QUERIES; query++) {
  const text = random.next() < 0.5 ? anyWords() : anyPlace().url.replace('https://www.', '').slice(0, 15)
  for (let length = 1; length <= text.length; length++) {
    typing.push(await time(() => places.request('searchPlaces', { text: text.slice(0, length) })))
  }
}
reportTimes('history search, for each letter typed', typing, 20)

const texts: number[] = []
for (let query = 0; query < QUERIES; query++) {
  const text = anyWords()
  texts.push(await time(() => places.request('searchPlacesFullText', { text })))
}
reportTimes('text search', texts, 150)

const history = createHistory(Date.now() + 1)
const visits: number[] = []
for (let visit = 0; visit < 300; visit++) {
  const { title, extractedText } = history.next().value
  const pageData = { url: `https://new.example/${visit}`, title, extractedText }
  visits.push(await time(() => places.request('updatePlace', { pageData, flags: { isNewVisit: true } })))
}
reportTimes('recording a visit', visits, 10)

const clicks: number[] = []
let isImporting = true
async function click(): Promise<void> {
  while (isImporting) {
    clicks.push(await time(() => places.request('getPlace', { pageData: { url: anyPlace().url } })))
    await setTimeout(50)
  }
}
const clicking = click()
const importing = await time(async () => {
  for (let start = 0; start < PLACES; start += 500) {
    const items = Array.from({ length: 500 }, (_, index) => ({
      url: `https://imported.example/${anyPlace().title}/${start + index}`,
      title: anyPlace().title,
      visits: 1 + random.below(5),
      last: Date.now(),
    }))
    await places.request('importPlaces', { items })
  }
})
isImporting = false
await clicking
report(`import of ${PLACES} pages`, importing, 60_000, ' ms')
reportTimes('a click during the import', clicks, 100)

await places.close()
