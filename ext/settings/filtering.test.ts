import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hostsIn } from './filtering.ts'

test('a list of sites may hold whole addresses', () => {
  assert.deepEqual(
    hostsIn('https://a.org?x, b.org/ ,, localhost:3000\nHTTP://[::1]:81/x c.org; müller.org, http:// '),
    ['a.org', 'b.org', 'localhost', '[::1]', 'c.org', 'xn--mller-kva.org'],
  )
})
