import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createPlace, openPlaceStore, type PlaceStore } from './placeStore.ts'
import { tokenize } from './tokenize.ts'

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

const add = (url: string, extractedText: string, title = url, tags: string[] = []): void =>
  store.commit({ save: [{ ...createPlace(url, 1e12), title, tags, extractedText }] })
const found = async (query: string) => (await store.searchTexts(query)).map(({ url }) => url)

test('words are taken apart, simplified and stemmed', () => {
  const cases: [text: string, tokens: string[]][] = [
    ['Running runs, he ran!', ['run', 'run', 'ran']],
    ["The cat's café, don't", ['cat', 'cafe', 'dont']],
    ['cafe\u0301s \u0130stanbul', ['cafe', 'istanbul']],
    ['404 - the and or', []],
    ['Привет мир', ['привет', 'мир']],
    [`${'a'.repeat(101)} constructor`, ['constructor']],
  ]
  for (const [text, tokens] of cases) assert.deepEqual(tokenize(text), tokens, text)
  assert.equal(tokenize('word '.repeat(30_000)).length, 20_000)
})

test('finds a page when each word stands in its text, address, title or tags', async () => {
  const url = 'https://site.example/lighthouses?ref=newsletter'
  add(url, 'The keepers were running along the coast', 'Déjà vu', ['Sea-Side'])
  add('https://other.example/', 'Nothing of the kind')
  const cases: [query: string, isFound: boolean][] = [
    ['runs coasts', true],
    ['keeper lighthouse', true],
    ['light coast', true],
    ['deja keeper', true],
    ['sea-side keeper', true],
    ['newsletter', true],
    ['keeper windmill', false],
    ['the of', false],
    ['404', false],
    ['', false],
  ]
  for (const [query, isFound] of cases) assert.deepEqual(await found(query), isFound ? [url] : [], query)
})

test('words that stand together count more', async () => {
  const filler = (words: number) => 'filler '.repeat(words)
  add('https://apart.example/', `green ${filler(48)} lantern ${filler(2)}`)
  add('https://close.example/', `green lantern ${filler(50)}`)
  assert.deepEqual(await found('green lantern'), ['https://close.example/', 'https://apart.example/'])
})

test('answers the hundred places with the best history', async () => {
  const save = Array.from({ length: 120 }, (_, index) => ({
    ...createPlace(`https://example.com/page/number/${index}`, 1e12),
    visitCount: index,
    extractedText: 'lighthouse',
  }))
  store.commit({ save })
  assert.deepEqual(
    await found('lighthouse'),
    save
      .slice(20)
      .reverse()
      .map(({ url }) => url),
  )
})

test('a page found by its title alone has no passage', async () => {
  add('https://a.example/', 'Something else entirely', 'Lighthouse')
  const [place] = await store.searchTexts('lighthouse')
  assert.equal(place!.searchSnippet, undefined)
  assert.equal(place!.searchFragment, undefined)
})
