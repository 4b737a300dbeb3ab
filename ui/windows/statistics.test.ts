import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

const HOUR = 60 * 60 * 1000
const start = 5 * HOUR + 1234

mock.timers.enable({ apis: ['setInterval', 'Date'], now: start })
fakeWindow()
const { settings } = await import('../util/settings/settings.ts')
const { statistics } = await import('./statistics.ts')
statistics.initialize()

test('new counts join those that other windows have stored', () => {
  assert.equal(settings.get('installTime'), 5 * HOUR)
  statistics.incrementValue('searchCounts.Bing')
  mock.timers.tick(60_000)
  assert.deepEqual(settings.get('usageData'), { created: start, 'searchCounts.Bing': 1 })

  settings.set('usageData', { created: start, 'searchCounts.Bing': 5 })
  statistics.incrementValue('searchCounts.Bing')
  statistics.incrementValue('searchCounts.Bing')
  mock.timers.tick(60_000)
  assert.deepEqual(settings.get('usageData'), { created: start, 'searchCounts.Bing': 7 })
})

test('nothing is kept while the collection is off', () => {
  assert.match(String(settings.get('clientID')), /^\d+$/)
  settings.set('collectUsageStats', false)
  assert.equal(settings.get('clientID'), undefined)
  mock.timers.tick(60_000)
  assert.equal(settings.get('usageData'), null)
  settings.set('collectUsageStats', true)
  assert.match(String(settings.get('clientID')), /^\d+$/)
})
