import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { PlacesRequest } from '../../messages/places/places.ts'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow()
const { places } = await import('./places.ts')

const url = 'https://a.example/'
let tags: string[]

/** Answers as the history service does, a little later. */
places.invokeWithPromise = (async (request: PlacesRequest) => {
  await new Promise(setImmediate)
  if (request.action === 'getPlace') return request.pageData.url === url ? { url, tags } : null
  if (request.action !== 'updatePlace') throw new Error('The history is not available.')
  tags = [...(request.pageData.tags ?? [])]
  return null
}) as typeof places.invokeWithPromise

beforeEach(() => {
  tags = ['x']
})

test('two tags toggled at once both count', async () => {
  await Promise.all([
    places.toggleTag(url, 'to read'),
    places.toggleTag(url, 'y'),
    places.toggleTag(url, 'x'),
  ])
  assert.deepEqual(tags, ['to-read', 'y'])
  await places.toggleTag(url, 'to read')
  assert.deepEqual(tags, ['y'])
  assert.equal(await places.toggleTag('https://unknown.example/', 'x'), null)
})

test('a change that finds no history service is answered as not stored', async () => {
  const failure = { error: 'The history is not available.' }
  assert.deepEqual(await places.deleteHistory(url), failure)
  assert.equal(await places.deleteHistorySince(0), -1)
  await assert.rejects(places.searchPlaces(''), /not available/)
})

test('a search without a limit stays one on its way to the service', async t => {
  const sent = t.mock.method(places, 'invokeWithPromise', async () => [])
  await places.searchPlaces('', { limit: Number.POSITIVE_INFINITY, searchBookmarks: true })
  const request = JSON.parse(JSON.stringify(sent.mock.calls[0]!.arguments[0]))
  assert.ok(request.options.limit > 1e9)
  assert.equal(request.options.searchBookmarks, true)
})
