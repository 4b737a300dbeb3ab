import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Place } from '../../messages/places/places.ts'
import { TagIndex } from './tagIndex.ts'

const now = Date.UTC(2025, 5, 1)
const DAY = 24 * 60 * 60 * 1000

const bookmark = (title: string, tags: string[], fields: Partial<Place> = {}): Place => ({
  id: 0,
  url: `https://example/?${title}`,
  title,
  visitCount: 0,
  lastVisit: now - 30 * DAY,
  isBookmarked: true,
  tags,
  ...fields,
})

function indexOf(...places: Place[]): TagIndex {
  const index = new TagIndex()
  for (const place of places) index.addPage(place)
  return index
}

test('suggests the tags of bookmarks about the same things', () => {
  const index = indexOf(
    bookmark('Baking sourdough bread', ['baking', 'once']),
    bookmark('Sourdough bread for beginners', ['baking']),
    bookmark('Repairing a bicycle', ['bikes']),
  )
  const page = bookmark('My sourdough bread', [])
  assert.deepEqual(index.getSuggestedTags(page), ['baking'])
  const ranked = new Map(index.getAllTagsRanked(page).map(({ tag, value }) => [tag, value]))
  assert.equal(ranked.get('once'), 0)
  assert.equal(ranked.has('bikes'), false)
  assert.deepEqual(index.getSuggestedTags(bookmark('Something new', [])), [])
})

test('the value of a tag follows from how exclusively it goes with the words', () => {
  const index = indexOf(
    bookmark('alpha beta', ['x']),
    bookmark('alpha beta', ['x']),
    bookmark('alpha', ['y']),
  )
  const [first] = index.getAllTagsRanked(bookmark('alpha beta', []))
  const alpha = (2 / 3) ** 2 * (0.85 + 0.1 * Math.sqrt(3))
  const beta = 0.85 + 0.1 * Math.sqrt(2)
  assert.equal(first!.tag, 'x')
  assert.ok(Math.abs(first!.value - (alpha + beta)) < 1e-9)
})

test('an address as the title says no more than the address, and a viewer is about the page it shows', () => {
  const about = (url: string) => bookmark('', ['t'], { url, title: url })
  const index = indexOf(about('https://bread.example/flour/water'), about('https://bread.example/flour/salt'))
  const isSuggested = (url: string) => index.getSuggestedTags(about(url)).length > 0
  assert.ok(isSuggested('https://www.bread.com/flour/'))
  assert.ok(isSuggested('zuli://app/pages/pdfViewer/index.html?url=https%3A%2F%2Fbread.example%2Fflour'))
  assert.ok(!isSuggested('https://example.com/water?bread=flour'))
  assert.ok(!isSuggested('no address at all'))
})

test('completes a tag search by the tags that go with it, most used and latest first', () => {
  const index = indexOf(
    bookmark('a', ['food', 'bread']),
    bookmark('b', ['food', 'bread']),
    bookmark('c', ['food', 'soup']),
    bookmark('d', ['food', 'cake', 'constructor'], { lastVisit: now }),
    bookmark('e', ['travel']),
  )
  assert.deepEqual(index.autocompleteTags(['food'], now), ['bread', 'cake', 'constructor', 'soup'])
  assert.deepEqual(index.autocompleteTags(['food', 'soup'], now), [])
  assert.deepEqual(index.autocompleteTags([], now).slice(0, 2), ['food', 'bread'])
  assert.deepEqual(index.autocompleteTags(['unknown'], now), [])
})

test('suggests bookmarks that could carry the tags as well', () => {
  const bread = [1, 2, 3].map(number => bookmark(`Sourdough bread ${number}`, ['baking']))
  const untagged = bookmark('Sourdough bread, again', [])
  const other = bookmark('Bicycle repair', [])
  const places = [...bread, other, untagged]
  const index = indexOf(...places)
  assert.deepEqual(index.getSuggestedItemsForTags(places, ['baking']), [untagged])
  assert.deepEqual(index.getSuggestedItemsForTags(places, ['baking', 'cake']), [])
  assert.deepEqual(index.getSuggestedItemsForTags(places, []), [])
})

test('only tagged bookmarks count, on their way in as on their way out', () => {
  const tagged = bookmark('a', ['x', 'y'])
  const index = indexOf(tagged)
  const visited = { ...tagged, isBookmarked: false }
  index.addPage(visited)
  index.removePage(visited)
  assert.deepEqual(index.autocompleteTags([], now), ['x', 'y'])
  index.removePage(tagged)
  assert.deepEqual(index.autocompleteTags([], now), [])
})
