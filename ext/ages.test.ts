import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withoutAges } from './ages.ts'

test('an age is no part of what a text says, but a date and a duration are', () => {
  const cases: [string, string][] = [
    ['Designer 2 hours ago', 'Designer 3 days ago'],
    ['Bridge closed: today, 14:02', 'Bridge closed: yesterday, 14:02'],
    ['Node v24, vor 3 Stunden', 'Node v24, vor 1 Tag'],
    ['web, up 3 hours', 'web, up about a minute'],
  ]
  for (const [now, later] of cases) assert.equal(withoutAges(now), withoutAges(later))
  for (const text of ['Arrives today', 'Delay: 15 min', 'Jan 5, 10:30', 'Open for 3 days'])
    assert.equal(withoutAges(text), text)
})
