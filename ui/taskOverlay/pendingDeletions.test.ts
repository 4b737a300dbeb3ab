import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { createPendingDeletions } from './pendingDeletions.ts'

mock.timers.enable({ apis: ['setTimeout'] })

const fadeOut = mock.fn((_taskId: string) => {})
const close = mock.fn((_taskId: string) => {})
const closed = () => close.mock.calls.map(call => call.arguments[0])

beforeEach(() => {
  fadeOut.mock.resetCalls()
  close.mock.resetCalls()
})

test('a deleted task fades after ten seconds and closes', () => {
  const deletions = createPendingDeletions({ fadeOut, close })
  deletions.add('one')
  mock.timers.tick(9_999)
  assert.equal(fadeOut.mock.callCount(), 0)
  mock.timers.tick(1)
  assert.equal(fadeOut.mock.callCount(), 1)
  assert.ok(deletions.has('one'))
  mock.timers.tick(500)
  assert.deepEqual(closed(), ['one'])
  assert.ok(!deletions.has('one'))
})

test('an undone deletion never closes the task, and a second one gives the whole time again', () => {
  const deletions = createPendingDeletions({ fadeOut, close })
  deletions.add('one')
  mock.timers.tick(10_200)
  deletions.undo('one')
  mock.timers.tick(1_000)
  deletions.add('one')
  mock.timers.tick(9_999)
  assert.deepEqual([fadeOut.mock.callCount(), closed()], [1, []])
  mock.timers.tick(1)
  mock.timers.tick(500)
  assert.deepEqual(closed(), ['one'])
})

test('all that still wait close at once, and only once', () => {
  const deletions = createPendingDeletions({ fadeOut, close })
  for (const id of ['one', 'two', 'three']) deletions.add(id)
  deletions.undo('two')
  deletions.closeAll()
  mock.timers.tick(20_000)
  assert.deepEqual(closed(), ['one', 'three'])
})
