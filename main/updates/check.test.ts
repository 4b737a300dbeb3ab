import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { flushStores } from '../util/store.ts'
import { openUpdateCheck } from './check.ts'
import { availableDialog } from './dialogs.ts'
import { feedUrl, parseFeed } from './feed.ts'

const FEED = 'https://feed.example/api/latest'

test('only a safe address is asked, with our four values in place of its own', () => {
  const { searchParams } = new URL(feedUrl(`${FEED}?key=1&channel=x`, '1.2.3', 'Beta'))
  const { platform, arch } = process
  assert.deepEqual(Object.fromEntries(searchParams), {
    key: '1',
    channel: 'stable',
    current: '1.2.3',
    platform,
    arch,
  })
  assert.throws(() => feedUrl('http://feed.example/', '1.2.3', 'beta'), /not a valid https/)
  assert.throws(() => feedUrl('', '1.2.3', 'beta'), {
    message: 'No update address is set (CORVELLA_UPDATE_URL).',
  })
})

test('an answer without a version means nothing newer, and a garbled one fails', () => {
  assert.equal(parseFeed({}, FEED), undefined)
  for (const answer of [null, [], 'ok', { version: 2 }, { version: '2.0' }, { version: '2.0.0-beta' }]) {
    assert.throws(() => parseFeed(answer, FEED), JSON.stringify(answer))
  }
})

test("links count only on the feed's own origin", () => {
  const linkOf = (url: unknown) => parseFeed({ version: '2.0.0', download: { url } }, FEED)?.downloadUrl
  assert.equal(linkOf('../setup.deb'), 'https://feed.example/setup.deb')
  const foreign = [
    '',
    7,
    '//other.example/a',
    'http://feed.example/a',
    'https://feed.example:8/',
    `blob:${FEED}`,
  ]
  for (const url of foreign) assert.equal(linkOf(url), null, String(url))
})

test('the dialog names a size only where there is one', () => {
  const cases = [
    [-1, ''],
    [500, '1 KB'],
    [1048575, '1024 KB'],
    [1048576, '1.0 MB'],
  ] as const
  for (const [size, text] of cases) {
    const { detail = '' } = availableDialog(
      parseFeed({ version: '2.0.0', download: { size } }, FEED)!,
      '1.0.0',
    )
    assert.equal(/The download is (.*)\./.exec(detail)?.[1] ?? '', text)
  }
})

test('a profile keeps its place in a rollout, which the manual check ignores', async ({ mock }) => {
  const file = join(mkdtempSync(join(tmpdir(), 'corvella-updates-')), 'updates.json')
  let availabilityPercent = 0.25
  const start = (runningVersion = '1.0.0') =>
    openUpdateCheck({
      file,
      runningVersion,
      fetchLatest: async () => parseFeed({ version: '2.0.0', availabilityPercent }, FEED),
      onChange() {},
    })
  const random = mock.method(Math, 'random', () => 0.3)
  const first = start()
  assert.equal((await first.checkNow())?.version, '2.0.0')
  assert.ok(first.isDue())
  await first.getAvailableUpdates()
  assert.equal(first.storedUpdate(), undefined)
  await flushStores()

  random.mock.mockImplementation(() => 0.9)
  availabilityPercent = 0.31
  const second = start()
  assert.ok(!second.isDue())
  await second.getAvailableUpdates()
  await flushStores()
  assert.equal(start().storedUpdate()?.version, '2.0.0')
  assert.equal(start('2.0.0').storedUpdate(), undefined)
})
