import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addUp, periods } from './usagePeriods.ts'

test('each period counts its own days', () => {
  const days = ['2030-03-03', '2030-03-02', '2030-02-25', '2030-02-24', '2029-03-03']
  const usage = {
    name: '',
    days: Object.fromEntries(
      days.map((date, index) => [date, { replies: 10 ** index, total: 2, cost_usd: 0.5 }]),
    ),
  }
  const sums = periods('2030-03-03').map(({ name, includes }) => [name, addUp(usage, includes).replies])
  assert.deepEqual(sums, [
    ['Today', 1],
    ['Last 7 days', 111],
    ['This month', 11],
    ['All time', 11_111],
  ])
})
