import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Place, PlaceSearchOptions } from '../../messages/places/places.ts'
import { searchPlaces } from './historySearch.ts'
import { PlaceList } from './placeList.ts'

const now = Date.UTC(2025, 5, 1)
const DAY = 24 * 60 * 60 * 1000

let lastId = 0
const place = (url: string, fields: Partial<Place> = {}): Place => ({
  id: ++lastId,
  url,
  title: url,
  visitCount: 1,
  lastVisit: now - 30 * DAY,
  isBookmarked: false,
  tags: [],
  ...fields,
})

const found = (places: Place[], text: string, options: PlaceSearchOptions = {}): string[] =>
  searchPlaces(new PlaceList(places), text, options, now).map(({ url }) => url)

test('finds a place by parts of its address, title and tags', () => {
  const url = 'https://www.example.com/docs/getting_started?page=2'
  const places = [
    place(url, { title: 'Café Crème: the Guide', isBookmarked: true, tags: ['To-Read', 'Work'] }),
    place('https://other.org/'),
  ]
  const cases: [text: string, isFound: boolean][] = [
    ['example', true],
    ['https://www.example.com/docs', true],
    ['getting started', true],
    ['getting-started?page=9', true],
    ['cafe creme', true],
    ['café', true],
    ['to-read', true],
    ['work', true],
    ['guide example', true],
    ['guide+example', false],
    ['guide missing', false],
    ['page=2', false],
    ['?page', false],
  ]
  for (const [text, isFound] of cases) {
    assert.deepEqual(found(places, text), isFound ? [url] : [], text)
  }
})

test('an empty text or a bare scheme lists everything, bookmarks alone on demand', () => {
  const places = [place('https://a.example/page', { isBookmarked: true }), place('https://b.example/page')]
  for (const text of ['', 'https://', 'www.']) assert.equal(found(places, text).length, 2, text)
  assert.deepEqual(found(places, '', { searchBookmarks: true }), ['https://a.example/page'])
})

test('the better match wins over a little more history', () => {
  const places = [
    place('https://somewhere.example/long', { title: 'About rust', visitCount: 5 }),
    place('https://rust.example/long/path', { visitCount: 2 }),
    place('https://elsewhere.example/long', { title: 'Language of rust', visitCount: 9 }),
  ]
  assert.deepEqual(found(places, 'rust'), [places[1]!.url, places[2]!.url, places[0]!.url])
})

test('letters left out are forgiven for fresh places only', () => {
  const url = 'https://github.example/project'
  const cases: [fields: Partial<Place>, isFound: boolean][] = [
    [{ visitCount: 1, lastVisit: now - DAY / 2 }, true],
    [{ visitCount: 1, lastVisit: now - 2 * DAY }, false],
    [{ visitCount: 3, lastVisit: now - 2 * DAY }, true],
    [{ visitCount: 9, lastVisit: now - 8 * DAY }, false],
  ]
  for (const [fields, isFound] of cases) {
    assert.deepEqual(found([place(url, fields)], 'gthb'), isFound ? [url] : [], JSON.stringify(fields))
  }
})

test('stops looking after twice the limit, in the order of the history score', () => {
  const many = Array.from({ length: 1000 }, (_, index) =>
    place(`https://example.com/page/${index}`, { visitCount: 1000 - index }),
  )
  const betterButLate = place('https://page.example/first')
  const first = (limit: number) => found([...many, betterButLate], 'page', { limit })[0]
  assert.equal(first(4), many[0]!.url)
  assert.equal(first(1000), betterButLate.url)
  assert.equal(found(many, 'page').length, 100)
})

test('gives the newest matches on demand, however rarely they were visited', () => {
  const places = Array.from({ length: 1000 }, (_, index) =>
    place(`https://example.com/${index}`, { visitCount: 1000 - index, lastVisit: now - 90 * DAY + index }),
  )
  assert.deepEqual(found(places, 'example', { limit: 2, newestFirst: true }), [
    'https://example.com/999',
    'https://example.com/998',
  ])
})

test('a changed list is searched as it stands now', () => {
  const places = Array.from({ length: 600 }, (_, index) => place(`https://example.com/page-${index}-`))
  const list = new PlaceList(places)
  const urls = (text: string) => searchPlaces(list, text, {}, now).map(({ url }) => url)

  list.put({ ...places[300]!, title: 'Renamed to something longer' })
  list.put(place('https://new.example/'))
  list.remove([places[299]!, places[301]!])
  for (const step of ['as changed', 'sorted']) {
    assert.deepEqual(urls('something longer'), [places[300]!.url], step)
    assert.deepEqual(urls('page 302 '), [places[302]!.url], step)
    assert.deepEqual(urls('new example'), ['https://new.example/'], step)
    assert.deepEqual(urls('page 299 '), [], step)
    assert.equal(list.get(places[301]!.url), undefined)
    assert.equal(list.size, 599)
    list.sort()
  }
})
