import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startFeatures } from './features.ts'

test('a feature that fails is named and the next one starts, unless it was vital', async t => {
  const errors = t.mock.method(console, 'error', () => {})
  const started: string[] = []
  const working = (name: string) => ({ initialize: () => void started.push(name) })
  const initialize = () => Promise.reject(new Error('broken'))

  const starting = startFeatures({
    faulty: { initialize },
    next: working('next'),
    vital: { initialize, isVital: true },
    last: working('last'),
  })

  await assert.rejects(starting, /broken/)
  assert.deepEqual(started, ['next'])
  assert.deepEqual(
    errors.mock.calls.map(call => call.arguments[0]),
    ['faulty did not start:'],
  )
})
