import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SharedEvent } from '../../messages/tabState.ts'
import { replay, toShared } from './sharedEvents.ts'
import { TaskList } from './taskList.ts'

type Act = (tasks: TaskList) => void

/** Window 1 shows a task with the tabs a to e, of which b is selected; window 2 one with the tab z. */
function createTasks(): TaskList {
  const tasks = new TaskList()
  for (const [id, tabs, window] of [
    ['one', 'abcde', '1'],
    ['two', 'z', '2'],
  ] as const) {
    const list = tasks.get(tasks.add({ id, selectedInWindow: window }))!.tabs
    for (const tab of tabs) list.add({ id: tab, url: `https://${tab}.example/` }, { atEnd: true })
  }
  tasks.get('one')!.tabs.setSelected('b')
  return tasks
}

function record(act: Act): SharedEvent[] {
  const tasks = createTasks()
  const events: SharedEvent[] = []
  tasks.journal = event => {
    const shared = toShared(tasks, event)
    if (shared) events.push(shared)
  }
  act(tasks)
  return JSON.parse(JSON.stringify(events))
}

const arrangement = (tasks: TaskList): string =>
  tasks
    .map(({ tabs }) =>
      tabs
        .get()
        .map(tab => (tab.selected ? `>${tab.id}` : tab.id))
        .join(''),
    )
    .join(' ')

const one = (tasks: TaskList) => tasks.get('one')!.tabs
const two = (tasks: TaskList) => tasks.get('two')!.tabs
const drag =
  (id: string, place: number): Act =>
  tasks => {
    const [tab] = one(tasks).splice(one(tasks).getIndex(id), 1)
    one(tasks).splice(place, 0, tab!)
  }
const moveToTwo =
  (id: string): Act =>
  tasks => {
    const [tab] = one(tasks).splice(one(tasks).getIndex(id), 1)
    two(tasks).splice(1, 0, { ...tab!, selected: false })
  }

test('of two changes made at the same time both take effect', () => {
  const cases: [what: string, first: Act, second: Act, after: string][] = [
    [
      'tabs change places while one before them closes',
      t => one(t).destroy('a'),
      t => one(t).moveBy('d', -1),
      '>bdce z',
    ],
    [
      'a tab is dragged behind another while one before closes',
      t => one(t).destroy('a'),
      drag('e', 3),
      '>bced z',
    ],
    ['the tab before the new place closes', t => one(t).destroy('c'), drag('e', 3), 'a>bde z'],
    ['two tabs are dragged', drag('a', 4), drag('e', 0), 'e>bcda z'],
    [
      'a tab is pinned while another is selected',
      t => one(t).setSelected('c'),
      t => one(t).setPinned('b', true),
      'ba>cde z',
    ],
    ['two windows pin', t => one(t).setPinned('d', true), t => one(t).setPinned('e', true), 'eda>bc z'],
    ['a tab goes to another task while it is dragged', drag('c', 0), moveToTwo('c'), 'a>bde zc'],
    ['a tab closes while it goes to another task', moveToTwo('c'), t => one(t).destroy('c'), 'a>bde zc'],
    ['a tab is opened in a task that closes', t => t.destroy('two'), t => two(t).add({ id: 'x' }), 'a>bcde'],
  ]
  for (const [what, first, second, after] of cases) {
    const tasks = createTasks()
    replay(tasks, '1', record(first))
    replay(tasks, '2', record(second))
    assert.equal(arrangement(tasks), after, what)
  }
})

test('a tab that is moved keeps what another window has changed in it', () => {
  for (const move of [drag('c', 0), moveToTwo('c')]) {
    const tasks = createTasks()
    replay(
      tasks,
      '1',
      record(t => one(t).update('c', { title: 'New title' })),
    )
    replay(tasks, '2', record(move))
    assert.equal(tasks.getTaskContainingTab('c')?.tabs.get('c')?.title, 'New title')
  }
})

test('a change of a tab that is gone does not hold up the rest', () => {
  const tasks = createTasks()
  one(tasks).destroy('c')
  const events = record(t => {
    one(t).update('c', { title: 'Too late' })
    one(t).update('d', { title: 'In time' })
  })
  assert.deepEqual(replay(tasks, '2', events), [events[0]])
  assert.equal(one(tasks).get('d')?.title, 'In time')
})

test('records travel as they were at each event', () => {
  const act: Act = tasks => {
    const tabs = tasks.get(tasks.add({ id: 'three' }, 1))!.tabs
    tabs.add({ id: 'x' })
    tabs.add({ id: 'y' })
    tabs.setPinned('y', true)
  }
  const expected = createTasks()
  act(expected)
  const tasks = createTasks()
  replay(tasks, '2', record(act))
  assert.equal(arrangement(tasks), 'a>bcde yx z')
  assert.equal(arrangement(tasks), arrangement(expected))
})

test('a window that closes gives back only a task that is still its own', () => {
  const closing: SharedEvent[] = [['task-updated', 'one', 'selectedInWindow', null]]
  const tasks = createTasks()
  replay(tasks, '2', [['task-selected', 'one']])
  replay(tasks, '1', closing)
  assert.equal(tasks.get('one')?.selectedInWindow, '2')
  replay(tasks, '2', closing)
  assert.equal(tasks.get('one')?.selectedInWindow, null)
})

test('closed tabs that were used since a time, or had an address, are forgotten in every window', () => {
  const closeTwo = (tasks: TaskList) => {
    for (const [id, lastActivity] of Object.entries({ a: 100, c: 200 })) {
      one(tasks).update(id, { lastActivity, url: `http://${id}.test/` })
      one(tasks).destroy(id)
    }
  }
  const kept = (forget: (other: TaskList) => void) => {
    const tasks = createTasks()
    closeTwo(tasks)
    replay(tasks, '2', record(forget))
    return tasks.get('one')?.tabHistory.stack.map(({ id }) => id)
  }
  assert.deepEqual(
    kept(other => other.forgetClosedTabs(150)),
    ['a'],
  )
  assert.deepEqual(
    kept(other => other.forgetClosedTabs(0, ['http://a.test/'])),
    ['c'],
  )
})
