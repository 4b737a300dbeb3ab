import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matches } from './matchPatterns.ts'

const CASES: [pattern: string, covered: string[], others: string[]][] = [
  ['<all_urls>', ['ftp://a.com/', 'wss://a.com/'], ['file:///a', 'zuli://app/', 'chrome-extension://a/', '']],
  ['*://*/*', ['http://a.com', 'wss://a.com/'], ['ftp://a.com/']],
  [
    'https://*.a.com/*',
    ['https://a.com/', 'https://x.y.A.com:8443/p', 'https://me:secret@a.com/'],
    ['https://xa.com/', 'https://a.com.evil.org/', 'https://evil.org/.a.com/', 'https://x.a.com@evil.org/'],
  ],
  ['http://a.com/', ['http://a.com'], ['http://a.com/?q', 'http://aXcom/']],
  ['http://localhost', ['http://localhost:3000/x'], ['https://localhost/']],
  ['http://a.com/a*', ['http://a.com/Ab#c'], ['http://a.com/b']],
  ['file:///*', [], ['file:///a']],
]

for (const [pattern, covered, others] of CASES) {
  test(`what ${pattern} covers`, () => {
    assert.deepEqual(
      [...covered, ...others].filter(url => matches([pattern], url)),
      covered,
    )
  })
}
