import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow()
const { summarize } = await import('./summary.ts')

test('an import is told in numbers, with what was there already and what was too old', () => {
  const result = {
    browser: 'Chromium',
    profile: 'Me',
    bookmarks: { read: 4, unique: 3, added: 1, existing: 2 },
    history: { read: 1300, added: 1234, existing: 1, skippedOld: 1, range: '90d' as const },
    errors: [],
  }
  assert.deepEqual(summarize(result, 42), {
    headline: 'Imported 1 bookmark, 1,234 history entries',
    source: 'From Chromium (Me)',
    rows: [
      {
        title: 'Bookmarks',
        text: '1 new bookmark, 2 already bookmarked (not added twice). Folders became tags.',
      },
      {
        title: 'Browsing history (last 90 days)',
        text: '1,234 new pages, 1 page already in your history (updated, not duplicated). 1 entry older than 6 weeks skipped: Corvella keeps 6 weeks of history.',
      },
    ],
    errors: [],
  })
  const failed = { ...result, bookmarks: null, history: null, errors: ['Chromium is using its files.'] }
  assert.equal(summarize(failed, 42).headline, 'Nothing was imported')
})
