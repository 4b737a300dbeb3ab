import assert from 'node:assert/strict'
import { test } from 'node:test'
import { when } from './when.ts'

test('a time is told in the unit that it rounds to', () => {
  const now = Date.UTC(2030, 5, 15, 12)
  const cases: [secondsAgo: number, string][] = [
    [-300, 'just now'],
    [29, 'just now'],
    [90, '2 min ago'],
    [3580, '1 h ago'],
    [85_200, '24 h ago'],
    [90_000, new Date(now - 90_000_000).toLocaleDateString()],
  ]
  for (const [seconds, text] of cases) assert.equal(when(now - seconds * 1000, now), text)
  assert.equal(when(null), 'never')
})
