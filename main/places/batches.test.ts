import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { ImportItem, PlaceSnapshot, PlacesSyncChange } from '../../messages/places/places.ts'
import { corvImportPlaces, corvSyncApply, createSnapshots } from './batches.ts'
import { createPlace, openPlaceStore, type PlaceStore } from './placeStore.ts'

const now = Date.UTC(2025, 5, 1)
const url = 'https://a.example/'

let folder: string
let store: PlaceStore

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'places-'))
  store = openPlaceStore(join(folder, 'browsingData2.sqlite'), () => {})
})

afterEach(() => {
  store.close()
  rmSync(folder, { recursive: true })
})

const snapshot = (): PlaceSnapshot[] => createSnapshots(store)(0).places

/** Makes the place at `url` the only one, or leaves none, and gives it as it stands after a batch. */
function after(fields: Partial<PlaceSnapshot> | undefined, batch: () => void): PlaceSnapshot | undefined {
  store.commit({ remove: store.historyInMemoryCache.all() })
  if (fields) store.commit({ save: [{ ...createPlace(url, now), ...fields }] })
  batch()
  return snapshot()[0]
}

test('changes from other computers are merged', () => {
  const history = (title: string, lastVisit: number, visitCount: number): Omit<PlacesSyncChange, 'url'> => ({
    fields: { title, lastVisit, visitCount },
    maxFields: ['lastVisit', 'visitCount'],
  })
  const local = { title: 'Local', lastVisit: 500, visitCount: 5 }
  const marked = { ...local, isBookmarked: true, tags: ['x'] }
  const cases: {
    name: string
    before?: Partial<PlaceSnapshot>
    change: Omit<PlacesSyncChange, 'url'>
    expected?: Partial<PlaceSnapshot>
    applied?: number
  }[] = [
    { name: 'an older visit', before: local, change: history('Remote', 400, 3), expected: local },
    {
      name: 'a later visit',
      before: local,
      change: history('Remote', 500, 7),
      expected: { title: 'Remote', lastVisit: 500, visitCount: 7 },
    },
    {
      name: "a bookmark's own name",
      before: marked,
      change: history('Remote', 900, 1),
      expected: { title: 'Local' },
    },
    {
      name: 'the first visit of a bookmark',
      before: { ...marked, visitCount: 0, lastVisit: 900 },
      change: history('Remote', 400, 1),
      expected: { lastVisit: 400, visitCount: 1 },
    },
    {
      name: 'a new place',
      change: history('Remote', 400, 3),
      expected: { title: 'Remote', lastVisit: 400, visitCount: 3 },
    },
    {
      name: 'a new bookmark',
      change: { fields: { title: 'Remote', isBookmarked: true, tags: ['to read'] } },
      expected: { title: 'Remote', isBookmarked: true, tags: ['to-read'], visitCount: 0, lastVisit: now },
    },
    {
      name: 'fields of a wrong type',
      before: local,
      change: { fields: { title: 5, tags: 'x' } as never },
      expected: local,
    },
    {
      name: 'a visited bookmark is removed',
      before: marked,
      change: { unbookmark: true },
      expected: { ...local, isBookmarked: false, tags: [] },
    },
    {
      name: 'a bookmark never visited is removed',
      before: { ...marked, visitCount: 0 },
      change: { unbookmark: true },
    },
    {
      name: "a bookmark's history is removed",
      before: marked,
      change: { deleteHistory: true },
      expected: { ...marked, visitCount: 0 },
    },
    { name: 'history is removed', before: local, change: { deleteHistory: true } },
    { name: 'an unknown place is removed', change: { deleteHistory: true }, applied: 0 },
  ]
  for (const { name, before, change, expected, applied = 1 } of cases) {
    const place = after(before, () => {
      assert.equal(corvSyncApply(store, [{ url, ...change }], now).applied, applied, name)
    })
    if (expected) assert.deepEqual(place, { ...place, ...expected }, name)
    else assert.equal(place, undefined, name)
  }
})

test('what the user has changed since the snapshot stays', () => {
  const marked = { title: 'Mine', visitCount: 1, lastVisit: 500, isBookmarked: true, tags: ['x'] }
  const seen = { title: 'Mine', tags: ['x'] }
  const cases: [Omit<PlacesSyncChange, 'url'>, isApplied: boolean][] = [
    [{ unbookmark: true, expected: seen }, true],
    [{ unbookmark: true, expected: { ...seen, tags: [] } }, false],
    [{ fields: { title: 'Remote', isBookmarked: true }, expected: null }, false],
    [{ deleteHistory: true, seenUntil: 500 }, true],
    [{ deleteHistory: true, seenUntil: 499 }, false],
    [{ fields: { lastVisit: 600 }, maxFields: ['lastVisit'], seenUntil: 400 }, true],
  ]
  for (const [change, isApplied] of cases) {
    const place = after(marked, () => {
      assert.deepEqual(corvSyncApply(store, [{ url, ...change }], now).skipped, isApplied ? [] : [url])
    })
    if (!isApplied) assert.deepEqual(place, { url, ...marked })
  }
})

test('sync learns which titles a change could not replace', () => {
  const fields = { title: 'Remote', lastVisit: 900, visitCount: 1 }
  after({ title: 'Mine', isBookmarked: true }, () => {
    const change = { url, fields, maxFields: ['lastVisit', 'visitCount'] }
    assert.deepEqual(corvSyncApply(store, [change], now).keptTitles, { [url]: 'Mine' })
  })
})

test('a snapshot comes in parts, and stays as it was when it began', () => {
  const save = Array.from({ length: 2001 }, (_, index) => createPlace(`https://${index}.example/`, now))
  store.commit({ save })
  const part = createSnapshots(store)
  const first = part(0)
  store.commit({ remove: store.historyInMemoryCache.all() })
  const second = part(first.next!)
  assert.deepEqual([first.places.length, second.places.length, second.next], [2000, 1, undefined])
})

test('what is no change is skipped, and so is what lies beyond the limit', () => {
  const many = Array.from({ length: 600 }, (_, index) => ({ url: `https://${index}.example/`, fields: {} }))
  assert.equal(corvSyncApply(store, [null, 5, { fields: {} }, ...many], now).applied, 497)
  assert.equal(corvSyncApply(store, 'nothing', now).applied, 0)
  assert.equal(store.historyInMemoryCache.size, 497)
})

test('another browser is merged, and a second time changes nothing', () => {
  const items: ImportItem[] = [
    { url, title: 'Ignored: the last of an address counts' },
    { url, title: 'Imported', bookmark: true, tags: ['to read', 'x'], added: 300 },
    { url: 'https://b.example/', title: 'B', visits: 4.7, last: 400 },
    { url: 'https://c.example/', visits: 4 },
    { url: '' },
  ]
  const first = corvImportPlaces(store, items, now)
  assert.deepEqual(first, {
    written: 3,
    bookmarksAdded: 1,
    bookmarksExisting: 0,
    historyAdded: 1,
    historyExisting: 0,
  })
  const places = snapshot()
  assert.deepEqual(places, [
    createPlace('https://c.example/', now),
    { ...createPlace('https://b.example/', 400), title: 'B', visitCount: 4 },
    { url, title: 'Imported', visitCount: 0, lastVisit: 300, isBookmarked: true, tags: ['to-read', 'x'] },
  ])

  const second = corvImportPlaces(store, items, now + 1)
  assert.deepEqual(second, {
    written: 0,
    bookmarksAdded: 0,
    bookmarksExisting: 1,
    historyAdded: 0,
    historyExisting: 1,
  })
  assert.deepEqual(snapshot(), places)
})

test('an import keeps what the user has', () => {
  const local = { title: 'Local', visitCount: 5, lastVisit: 500, isBookmarked: true, tags: ['x'] }
  const item = { url, title: 'Imported', bookmark: true, tags: ['x', 'y'], visits: 3, last: 900 }
  assert.deepEqual(
    after(local, () => corvImportPlaces(store, [item], now)),
    { url, ...local, lastVisit: 900, tags: ['x', 'y'] },
  )
  assert.equal(after({ title: url }, () => corvImportPlaces(store, [item], now))!.title, 'Imported')
})
