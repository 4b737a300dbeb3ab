import assert from 'node:assert/strict'
import { test } from 'node:test'
import { keptHistories } from './keptHistories.ts'

const LAST = 'https://last.test/'

const keep = (tabId: string, before: string) =>
  keptHistories.keep(tabId, {
    activeIndex: 1,
    entries: [before, LAST].map(url => ({ url, title: '' })),
  })

const addresses = (tabId: string) => keptHistories.leadingTo(tabId, LAST)?.entries.map(({ url }) => url)

test('a tab that was on its way to another page goes on from where it was', () => {
  const A = 'https://a.test/'
  keptHistories.keep('a', { activeIndex: 0, entries: [A, LAST].map(url => ({ url, title: '' })) })
  const led = (url: string) => {
    const { activeIndex, entries } = keptHistories.leadingTo('a', url)!
    return [activeIndex, ...entries.map(entry => entry.url)]
  }
  assert.deepEqual(led(A), [0, A, LAST])
  assert.deepEqual(led('https://next.test/'), [1, A, 'https://next.test/'])
})

test('a page that the user deletes is in no kept history, whatever showed it', () => {
  const deleted = 'https://a.test/page'
  const shown = encodeURIComponent(deleted)
  const histories = {
    itself: deleted,
    passage: `${deleted}#:~:text=words`,
    reader: `zuli://app/reader/index.html?url=${shown}`,
    failed: `zuli://app/pages/error/index.html?ec=-102&url=${shown}`,
    other: 'https://a.test/',
  }
  for (const [tabId, url] of Object.entries(histories)) keep(tabId, url)
  keptHistories.forget(0, deleted)
  assert.deepEqual(
    Object.keys(histories).filter(tabId => addresses(tabId)),
    ['other'],
  )
})

test('clearing the last hour leaves what was kept before', t => {
  t.mock.timers.enable({ apis: ['Date'], now: 1000 })
  keep('old', 'https://a.test/')
  t.mock.timers.setTime(2000)
  keep('new', 'https://a.test/')
  keptHistories.forget(1500)
  assert.deepEqual([addresses('old')?.length, addresses('new')], [2, undefined])
})
