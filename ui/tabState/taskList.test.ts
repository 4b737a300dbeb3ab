import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { TaskList } from './taskList.ts'

const DAY = 24 * 60 * 60 * 1000

test('events are delivered after the turn, in one batch and in the order raised', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  t.mock.method(console, 'error', () => {})
  const tasks = new TaskList()
  const heard: unknown[] = []
  tasks.on('task-selected', id => {
    heard.push(id)
    if (id === 'a') tasks.emit('task-selected', 'raised by a listener')
    throw new Error('a listener that fails')
  })
  tasks.emit('task-selected', 'a')
  tasks.on('*', (...event) => heard.push(event))
  tasks.emit('task-selected', 'b')
  tasks.emit('state-sync-change')
  assert.deepEqual(heard, [])

  t.mock.timers.tick(0)
  const late = 'raised by a listener'
  assert.deepEqual(heard, [
    'a',
    'b',
    ['task-selected', 'b'],
    ['state-sync-change'],
    late,
    ['task-selected', late],
  ])

  tasks.emit('state-sync-change')
  t.mock.timers.tick(0)
  assert.equal(heard.length, 7)
})

test('a new task is empty, and its index counts from the second place', () => {
  const tasks = new TaskList()
  const id = tasks.add()
  assert.match(id, /^\d+$/)
  const { tabs, tabHistory, ...fields } = tasks.get(id)!
  assert.deepEqual(fields, { name: null, id, selectedInWindow: null })
  assert.deepEqual([tabs.count(), tabHistory.stack], [0, []])

  tasks.add({ id: 'appended' }, 0)
  tasks.add({ id: 'last' }, 7)
  tasks.add({ id: 'second' }, 1)
  assert.deepEqual(
    tasks.map(task => task.id),
    [id, 'second', 'appended', 'last'],
  )
})

test('a window shows one task, and takes it from the window that showed it', () => {
  const onShow = mock.fn()
  const tasks = new TaskList({ windowId: '1', onShow })
  tasks.add({ id: 'a', selectedInWindow: '1' })
  tasks.add({ id: 'b', selectedInWindow: '2' })
  tasks.setSelected('b')
  assert.deepEqual(
    tasks.map(task => task.selectedInWindow),
    [null, '1'],
  )
  assert.equal(onShow.mock.calls[0]?.arguments[0], tasks.get('b')?.tabs)

  tasks.setSelected('a', true, '2')
  assert.equal(tasks.getSelected()?.id, 'b')
  assert.equal(onShow.mock.callCount(), 1)
})

test('a task collapses when the user says so, or after a week without him', () => {
  const now = 100 * DAY
  const cases: [collapsed: boolean | undefined, lastActivity: number, isCollapsed: boolean][] = [
    [undefined, now - 7 * DAY, false],
    [undefined, now - 7 * DAY - 1, true],
    [false, 0, false],
    [true, now, true],
  ]
  for (const [collapsed, lastActivity, isCollapsed] of cases) {
    const tasks = new TaskList({ now: () => now })
    const id = tasks.add({ collapsed })
    tasks.get(id)!.tabs.add({ lastActivity: 0 })
    tasks.get(id)!.tabs.add({ lastActivity })
    assert.equal(tasks.isCollapsed(id), isCollapsed)
  }
})

test('closing a task tells of its tabs first and files none of them as closed', () => {
  const tasks = new TaskList()
  const { tabs, tabHistory } = tasks.get(tasks.add({ id: 'task' }))!
  for (const id of ['a', 'b']) tabs.add({ id, url: 'https://a.example/' })
  const events: unknown[] = []
  tasks.journal = event => events.push(event)
  assert.equal(tasks.destroy('task'), 0)
  assert.equal(tasks.destroy('task'), false)
  assert.deepEqual(events, [
    ['tab-destroyed', 'a', 'task'],
    ['tab-destroyed', 'b', 'task'],
    ['task-destroyed', 'task'],
  ])
  assert.deepEqual(tabHistory.stack, [])
})

test('what is saved of a task can be restored without loss', () => {
  const tasks = new TaskList({ windowId: '1' })
  const id = tasks.add({ name: 'Trip', collapsed: false })
  const { tabs } = tasks.get(id)!
  const closed = tabs.add({ url: 'https://closed.example/' })
  tabs.destroy(closed)
  const tabId = tabs.add({ url: 'https://a.example/', private: true })
  tabs.update(tabId, { hasWebContents: true, favicon: { url: 'https://a.example/icon', luminance: 3 } })
  tasks.setSelected(id)

  const saved = JSON.stringify(tasks.getStringifyableState())
  assert.doesNotMatch(saved, /selectedInWindow|hasAudio|previewImage|loaded|hasWebContents/)
  const [task] = JSON.parse(saved).tasks
  assert.deepEqual(Object.keys(task), ['name', 'tabs', 'tabHistory', 'collapsed', 'id'])
  assert.deepEqual(task.tabs[0].favicon, { url: 'https://a.example/icon', luminance: 3 })
  assert.equal(task.tabHistory.stack[0].id, closed)

  const restored = new TaskList()
  restored.add(task)
  assert.equal(JSON.stringify(restored.getStringifyableState()), saved)
})
