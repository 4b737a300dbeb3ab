import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import type { SharedChange, SharedEvent, TabState } from '../../messages/tabState.ts'
import { createTabStateRelay } from './tabStateRelay.ts'

const event: SharedEvent = ['task-selected', 'task']
const state: TabState = { revision: 3, tasks: [] }

function createWindow(id: string, answer: () => Promise<TabState> = async () => state) {
  const received: SharedChange[] = []
  const send = (_name: string, change: SharedChange) => received.push(change)
  return { id, received, send, ask: mock.fn(answer) }
}

test('every window gets the changes of all in one order, its own without the events', () => {
  const windows = ['1', '2', '3'].map(id => createWindow(id))
  const relay = createTabStateRelay(() => windows)
  relay.change('2', [event])
  relay.change('1', [['task-destroyed', 'other']])
  const [one, two, three] = windows.map(window => window.received)
  assert.deepEqual(three, [
    { revision: 1, sourceWindowId: '2', events: [event] },
    { revision: 2, sourceWindowId: '1', events: [['task-destroyed', 'other']] },
  ])
  assert.deepEqual(one, [three?.[0], { ...three?.[1], events: [] }])
  assert.deepEqual(two, [{ ...three?.[0], events: [] }, three?.[1]])
})

test('a window that is gone changes nothing any more and shows no task', t => {
  const warn = t.mock.method(console, 'warn', () => {})
  const windows = ['1', '2'].map(id => createWindow(id))
  const relay = createTabStateRelay(() => windows)
  relay.change('2', [event])
  windows.pop()
  relay.windowClosed('2')
  relay.change('2', [event])
  assert.deepEqual(
    windows[0]?.received.map(change => change.events),
    [[event], [['task-updated', 'task', 'selectedInWindow', null]]],
  )
  assert.equal(warn.mock.callCount(), 1)
})

test('a new window gets its tasks from the first that answers', async t => {
  t.mock.method(console, 'warn', () => {})
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const closing = createWindow('1', () => Promise.reject(new Error('The window is closed')))
  const hanging = createWindow('2', () => new Promise(() => {}))
  const working = createWindow('3')
  const starting = createWindow('4')

  const answer = createTabStateRelay(() => [closing, hanging, working, starting]).getState('4')
  await turn()
  t.mock.timers.tick(2000)
  assert.equal(await answer, state)
  assert.equal(starting.ask.mock.callCount(), 0)

  await assert.rejects(createTabStateRelay(() => [starting]).getState('4'), {
    message: "secondary window doesn't exist as source for tab state",
  })
})

test('a new window gets the saved tasks when no other window answers', async t => {
  t.mock.method(console, 'warn', () => {})
  const closing = createWindow('1', () => Promise.reject(new Error('The window is closed')))
  const saved = ['task', 'other'].map(id => ({
    id,
    name: null,
    tabs: [],
    tabHistory: { depth: 10, stack: [] },
  }))
  const relay = createTabStateRelay(
    () => [closing],
    () => saved,
  )
  relay.change('1', [event])
  const answer = await relay.getState('2')
  assert.equal(answer?.revision, 1)
  assert.deepEqual(
    answer.tasks.map(task => [task.id, task.selectedInWindow]),
    [
      ['task', '1'],
      ['other', null],
    ],
  )
})
