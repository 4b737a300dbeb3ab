import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import type { WindowEndpoint } from '../../messages/endpoint.ts'
import type { SharedChange, SharedEvent, TabState } from '../../messages/tabState.ts'
import { startRecord } from '../../test/support/startRecord.ts'

let unconfirmed = 0
const send = mock.fn((name: string, _data?: unknown) => {
  if (name === 'tab-state-change') unconfirmed++
})
let receive: (change: SharedChange) => void
let readState: () => Promise<TabState>
const stop = mock.fn()

globalThis.corvellaWindow = {
  isPage: () => false,
  noteUse() {},
  isOvertaken: () => false,
  isKeyboardLent: () => false,
  keepKeyboard() {},
  watchReservedPresses: () => ({ endedBy: () => undefined, forget() {} }),
  keepLetters: () => () => false,
  endpoint: {
    send,
    invoke: async () => undefined,
    on: (_name: string, listener: typeof receive) => {
      receive = listener
      return stop
    },
    handle: (_name: string, handler: typeof readState) => {
      readState = handler
    },
  } as unknown as WindowEndpoint,
  start: startRecord(),
}
const { tabState, tasks } = await import('./tabState.ts')
const { windowSync } = await import('./windowSync.ts')

const actions = { switchToTask: mock.fn(), addTask: mock.fn(), showTaskOverlay: mock.fn() }
const onChange = mock.fn()
tasks.on('state-sync-change', onChange)

mock.timers.enable({ apis: ['setTimeout'] })
tabState.initialize('1')
windowSync.initialize(actions)

let revision = 0
const fromOther = (...events: SharedEvent[]) =>
  receive({ revision: ++revision, sourceWindowId: '2', events: structuredClone(events) })
/** The main process has given every change sent until now its place. */
function confirm(): void {
  while (unconfirmed > 0) {
    unconfirmed--
    receive({ revision: ++revision, sourceWindowId: '1', events: [] })
  }
}
const calls = () =>
  Object.entries(actions).flatMap(([name, action]) =>
    action.mock.calls.map(call => [name, ...call.arguments]),
  )

/** This window shows the task "own" with the tabs a and b; "unused" is an empty one. */
beforeEach(() => {
  for (const id of tasks.map(task => task.id)) tasks.destroy(id)
  for (const id of ['own', 'unused']) tasks.add({ id })
  const own = tasks.get('own')!.tabs
  for (const id of ['a', 'b']) own.add({ id, url: 'https://a.example/' })
  own.setSelected('a')
  tasks.get('unused')!.tabs.add({ id: 'empty' })
  tasks.setSelected('own')
  mock.timers.tick(0)
  confirm()
  for (const { mock } of [send, stop, onChange, ...Object.values(actions)]) mock.resetCalls()
})

test('the changes of a turn go out together', () => {
  tasks.get('own')!.tabs.update('a', { title: 'A' })
  tasks.get('own')!.tabs.destroy('b')
  assert.equal(send.mock.callCount(), 0)
  mock.timers.tick(0)
  const events = [
    ['tab-updated', 'a', 'title', 'A', 'own'],
    ['tab-destroyed', 'b', 'own'],
  ]
  assert.deepEqual(
    send.mock.calls.map(call => call.arguments),
    [['tab-state-change', events]],
  )
})

test('a change in another window shows, and is not sent back', () => {
  fromOther(['task-updated', 'unused', 'name', 'Trip'], ['tab-updated', 'b', 'title', 'B', 'own'])
  assert.equal(tasks.get('unused')?.name, 'Trip')
  assert.equal(tasks.get('own')?.tabs.get('b')?.title, 'B')
  mock.timers.tick(0)
  assert.equal(onChange.mock.callCount(), 1)
  assert.equal(send.mock.callCount(), 0)
  assert.deepEqual(calls(), [])
})

test('the strip is drawn anew when another window changed its tabs', () => {
  fromOther(['tab-destroyed', 'a', 'own'])
  assert.deepEqual(calls(), [['switchToTask', 'own']])
})

test('a window whose task was taken over shows an unused one, or a new one', () => {
  fromOther(['task-selected', 'own'])
  assert.deepEqual(calls(), [['switchToTask', 'unused'], ['showTaskOverlay']])

  tasks.setSelected('own')
  tasks.update('unused', { name: 'Trip' })
  mock.timers.tick(0)
  confirm()
  fromOther(['task-selected', 'own'])
  assert.deepEqual(calls().slice(1), [['addTask'], ['showTaskOverlay'], ['showTaskOverlay']])
})

test('a window keeps a task that it takes at the same time but later', () => {
  tasks.setSelected('unused')
  fromOther(['task-selected', 'unused'])
  assert.equal(tasks.getSelected()?.id, 'unused')
  assert.deepEqual(calls(), [])
})

test('another window gets the state with the newest changes made here', async () => {
  tasks.update('own', { name: 'Just named' })
  tasks.splice(0, 0, ...tasks.splice(1, 1))
  const answer = readState()
  confirm()
  const state = await answer
  assert.equal(state.revision, revision)
  assert.deepEqual(
    state.tasks.map(({ id, name }) => [id, name]),
    [
      ['unused', null],
      ['own', 'Just named'],
    ],
  )
})

test('an unknown event fails after those before it', () => {
  mock.method(console, 'warn', () => {})
  const unknown = ['tab-folded', 'a'] as unknown as SharedEvent
  const events: SharedEvent[] = [['tab-updated', 'a', 'title', 'A', 'own'], unknown]
  assert.throws(() => fromOther(...events), /unimplemented event/)
  assert.equal(tasks.get('own')?.tabs.get('a')?.title, 'A')
  mock.timers.tick(0)
  assert.equal(onChange.mock.callCount(), 0)
})

test('a window closes with its task, and still holds it until then', () => {
  fromOther(['task-destroyed', 'own'], ['task-updated', 'unused', 'name', 'Trip'])
  assert.deepEqual(send.mock.calls[0]?.arguments, ['close'])
  assert.equal(stop.mock.callCount(), 1)
  assert.equal(windowSync.isClosing, true)
  assert.equal(tasks.getSelected()?.tabs.count(), 2)
  assert.equal(tasks.get('unused')?.name, 'Trip')
})
