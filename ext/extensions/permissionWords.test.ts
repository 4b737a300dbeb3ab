import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describePermissions } from './permissionWords.ts'

test('hosts come first, words only once, and the rest by name', () => {
  const hosts = [
    'file:///*',
    '*://*.a.com/*',
    'https://b.com/*',
    'http://b.com/',
    'https://c.com/*',
    'https://d.com/*',
  ]
  assert.deepEqual(describePermissions(['tabs', 'webNavigation', 'storage', 'constructor'], hosts), {
    warnings: [
      'Read and change your data on your local files, all a.com sites, b.com and 2 more sites',
      'Read your browsing history',
    ],
    others: ['Also uses: storage, constructor'],
  })
  for (const pattern of ['<all_urls>', '*://*/some', 'https://*/', 'http://*/a*']) {
    const { warnings } = describePermissions([pattern, 'https://b.com/*'])
    assert.deepEqual(warnings, ['Read and change all your data on all websites'])
  }
})
