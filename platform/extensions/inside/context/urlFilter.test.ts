import assert from 'node:assert/strict'
import { test } from 'node:test'
import { urlFilterOk } from './urlFilter.ts'

test('an address passes when one entry holds in all its conditions', () => {
  const cases: [entries: object[], passes: boolean][] = [
    [[], true],
    [[{ hostContains: '.shop' }], true],
    [[{ hostSuffix: 'a.com', pathPrefix: '/other' }], false],
    [[{ schemes: ['https'] }, { queryContains: '?q' }], true],
    [[{ ports: [[1, 100]] }], true],
    [[{ ports: [443] }], false],
    [[{ urlMatches: '(' }], false],
    [[{ originAndPathMatches: 'cart$' }], true],
  ]
  for (const [url, passes] of cases) {
    assert.equal(urlFilterOk({ url }, 'http://shop.a.com/cart?q=1'), passes, JSON.stringify(url))
  }
})
