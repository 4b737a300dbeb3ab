import assert from 'node:assert/strict'
import { test } from 'node:test'
import { heldBackAddress } from './heldBack.ts'

test('only a web address is held back', () => {
  const query = (url: string) => `?url=${encodeURIComponent(encodeURIComponent(url))}`
  assert.equal(heldBackAddress(query('https://a.org/?b=%26&c'))?.href, 'https://a.org/?b=%26&c')
  const unusable = ['javascript:alert(1)', 'zuli://app/pages/settings/index.html', 'file:///a', '/a'].map(
    query,
  )
  for (const each of ['', '?url=%25', ...unusable]) assert.equal(heldBackAddress(each), undefined, each)
})
