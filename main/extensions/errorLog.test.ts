import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ErrorLog } from './errorLog.ts'

test('a repeat is counted, unless it comes late or from elsewhere', t => {
  t.mock.timers.enable({ apis: ['Date'] })
  const log = new ErrorLog()
  for (const source of ['page', 'page', 'page', 'popup']) log.add('Oops', source)
  t.mock.timers.tick(2000)
  log.add('Oops', 'popup')
  assert.deepEqual(
    log.errors.map(({ source, count }) => [source, count]),
    [
      ['page', 3],
      ['popup', undefined],
      ['popup', undefined],
    ],
  )
})

test("a flood keeps the newest, and a page's reports push out none of the extension's own", () => {
  const log = new ErrorLog()
  for (let number = 1; number <= 51; number++) log.add(number)
  for (let number = 1; number <= 51; number++) log.addUnverified(number)
  assert.deepEqual([log.errors.length, log.errors[0]?.message, log.unverified.length], [50, '2', 20])
})
