import assert from 'node:assert/strict'
import { test } from 'node:test'
import { debounce, throttle } from './timing.ts'

test('throttle runs the first call at once and the last of a burst a threshold later', ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const runs: [at: number, call: number][] = []
  const run = throttle((call: number) => runs.push([Date.now(), call]), 0)
  for (let now = 0; now <= 600; now += 50) {
    if ([0, 100, 300].includes(now)) run(now)
    mock.timers.tick(50)
  }
  assert.deepEqual(runs, [
    [0, 0],
    [300, 300],
    [350, 100],
  ])
})

test('debounce runs the last call of a burst alone', ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] })
  const runs: number[] = []
  const run = debounce((call: number) => runs.push(call), 200)
  for (const call of [1, 2, 3]) {
    run(call)
    mock.timers.tick(50)
  }
  assert.deepEqual(runs, [])
  mock.timers.tick(150)
  assert.deepEqual(runs, [3])
})
