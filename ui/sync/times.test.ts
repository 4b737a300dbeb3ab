import assert from 'node:assert/strict'
import { test } from 'node:test'
import { relativeTime, timeUntil } from './times.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const now = Date.parse('2030-05-06T12:00:00')

test('times are told from now, in the largest unit that fits', () => {
  const past: [age: number, text: string][] = [
    [44 * SECOND, 'just now'],
    [46 * SECOND, '1 min ago'],
    [59 * MINUTE + 40 * SECOND, '60 min ago'],
    [90 * MINUTE, '2 h ago'],
    [47 * HOUR, '2 d ago'],
    [8 * 24 * HOUR, new Date(now - 8 * 24 * HOUR).toLocaleDateString()],
    [-5 * 24 * HOUR, 'just now'],
  ]
  assert.deepEqual(
    past.map(([age]) => [age, relativeTime(now - age, now)]),
    past,
  )
  assert.equal(relativeTime(null, now), 'never')

  assert.equal(timeUntil(now + 30 * SECOND, now), 'in a moment')
  assert.equal(timeUntil(now + 10 * MINUTE, now), 'in 10 min')
  assert.match(timeUntil(now + 2 * HOUR, now), /^at 0?2:00|^at 14:00/)
})
