import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { createChangeNotice } from './changeNotice.ts'

test('a burst of changes gives one notice at once and one afterwards', async () => {
  let notices = 0
  const notify = createChangeNotice(() => notices++, 50)
  for (let change = 0; change < 5; change++) notify()
  assert.equal(notices, 1)
  await setTimeout(200)
  assert.equal(notices, 2)
  notify()
  assert.equal(notices, 3)
})
