import assert from 'node:assert/strict'
import { test } from 'node:test'
import { extractDate, parseDate } from './date.ts'

test('a day without a time is that day also west of Greenwich, in the markup and in the address', () => {
  process.env.TZ = 'America/Los_Angeles'
  const withoutDate = { querySelector: () => null } as unknown as Document
  assert.equal(parseDate('2019-01-31')?.toDateString(), 'Thu Jan 31 2019')
  assert.equal(
    extractDate(withoutDate, new URL('https://a.example/2019/1/31/b'))?.toDateString(),
    'Thu Jan 31 2019',
  )
  assert.equal(parseDate('2019-13-45'), undefined)
})
