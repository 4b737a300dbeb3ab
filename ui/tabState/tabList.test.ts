import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TabRecord } from '../../messages/tabState.ts'
import type { TabList } from './tabList.ts'
import type { TaskEvent } from './taskEvents.ts'
import { TaskList } from './taskList.ts'

/** A task with tabs named by one letter: a capital is pinned, the one after ">" is selected. */
function createTabs(description: string) {
  const tasks = new TaskList({ windowId: '1', now: () => 1000 })
  const { tabs, tabHistory } = tasks.get(tasks.add({ id: 'task' }))!
  for (const [, selected, id] of description.matchAll(/(>?)(\w)/g)) {
    tabs.add({ id, url: `https://${id}.example/`, pinned: /[A-Z]/.test(id!) }, { atEnd: true })
    if (selected) tabs.setSelected(id!)
  }
  const events: TaskEvent[] = []
  tasks.journal = event => events.push(event)
  return { tasks, tabs, tabHistory, names: () => events.map(([name]) => name), events }
}

const orderOf = (tabs: TabList): string =>
  tabs
    .get()
    .map(tab => tab.id)
    .join('')

test('a new tab finds its place', () => {
  const cases: [before: string, tab: Partial<TabRecord>, atEnd: boolean, after: string][] = [
    ['ab>cde', {}, false, 'abcxde'],
    ['ab>cde', {}, true, 'abcdex'],
    ['abc', {}, false, 'axbc'],
    ['', {}, false, 'x'],
    ['>ABcd', {}, false, 'ABxcd'],
    ['ABc>d', { pinned: true }, false, 'ABxcd'],
    ['>ABcd', { pinned: true }, false, 'AxBcd'],
    ['>ABcd', { pinned: true }, true, 'ABxcd'],
  ]
  for (const [before, tab, atEnd, after] of cases) {
    const { tabs } = createTabs(before)
    tabs.add({ id: 'x', ...tab }, { atEnd })
    assert.equal(orderOf(tabs), after, `${before} at end: ${atEnd}`)
  }
})

test('a new tab takes over only what it is given of a lasting tab', () => {
  const { tabs } = createTabs('')
  const given = { url: 'https://a.example/', muted: true, isFileView: true, hasAudio: true, favicon: null }
  const id = tabs.add(given)
  assert.match(id, /^\d+$/)
  const { url, muted, isFileView, hasAudio, lastActivity, ...rest } = tabs.get(id)!
  assert.deepEqual([url, muted, isFileView, hasAudio, lastActivity], [given.url, true, false, false, 1000])
  assert.equal('favicon' in rest, false)
})

test('an update announces each field, and a new address scrolls to the top', () => {
  const { tabs, events } = createTabs('a')
  tabs.update('a', { title: 'A', url: 'https://a.example/' })
  assert.deepEqual(events, [
    ['tab-updated', 'a', 'title', 'A', 'task'],
    ['tab-updated', 'a', 'url', 'https://a.example/', 'task'],
    ['tab-updated', 'a', 'scrollPosition', 0, 'task'],
  ])

  assert.throws(
    () => tabs.update('a', { title: 'B', url: undefined }),
    /^ReferenceError: Key url is undefined\.$/,
  )
  assert.equal(tabs.get('a')?.title, 'B')
  assert.throws(
    () => tabs.update('x', {}),
    /^ReferenceError: Attempted to update a tab that does not exist\.$/,
  )
  assert.throws(
    () => tabs.setSelected('x'),
    /^ReferenceError: Attempted to select a tab that does not exist\.$/,
  )
})

test('tabs change places, but not across the border of the pinned ones', () => {
  const cases: [id: string, offset: number, after: string][] = [
    ['B', -1, 'BAcde'],
    ['B', 1, 'ABcde'],
    ['A', -1, 'ABcde'],
    ['c', 1, 'ABdce'],
    ['e', 1, 'ABcde'],
    ['x', 1, 'ABcde'],
  ]
  for (const [id, offset, after] of cases) {
    const { tabs, names } = createTabs('ABcde')
    tabs.moveBy(id, offset)
    assert.equal(orderOf(tabs), after)
    assert.deepEqual(names(), after === 'ABcde' ? [] : ['tab-splice', 'tab-splice'])
  }
})

test('pinning moves a tab to the border of the pinned ones', () => {
  const { tabs, names } = createTabs('Abcde')
  assert.equal(tabs.setPinned('d', true), true)
  assert.equal(orderOf(tabs), 'Adbce')
  assert.deepEqual(names(), ['tab-updated', 'tab-splice', 'tab-splice'])

  assert.equal(tabs.setPinned('d', true), true)
  assert.equal(tabs.setPinned('x', true), false)
  assert.equal(tabs.normalizePinned(), false)
  assert.equal(names().length, 3)

  tabs.setPinned('A', false)
  assert.equal(orderOf(tabs), 'dAbce')
  tabs.splice(0, 0, ...tabs.splice(3, 2))
  assert.equal(tabs.normalizePinned(), true)
  assert.equal(orderOf(tabs), 'dceAb')
})

test('closed tabs come back newest first, without private and empty ones and those that are open again', () => {
  const { tasks, tabs, tabHistory } = createTabs('abcdefghijklm')
  tabs.add({ id: 'private', url: 'https://private.example/', private: true })
  tabs.add({ id: 'empty' })
  for (const tab of tabs.get()) tabs.destroy(tab.id)
  assert.equal(tabs.destroy('a'), false)
  assert.equal(tabHistory.stack.map(tab => tab.id).join(''), 'defghijklm')
  assert.equal('hasAudio' in tabHistory.stack[0]!, false)

  // Moved by closing it here and opening it there.
  tasks.get(tasks.add())!.tabs.add({ id: 'm' })
  assert.equal(tabHistory.pop()?.id, 'l')
  // Another window reopened it.
  tabs.add({ id: 'k' })
  assert.equal(tabHistory.stack.map(tab => tab.id).join(''), 'defghijm')

  while (tabHistory.pop()) {}
  assert.equal(tabHistory.pop(), undefined)
})

test('what is got from the list is a copy', () => {
  const { tabs } = createTabs('a')
  tabs.get('a')!.title = 'changed'
  tabs.get()[0]!.title = 'changed'
  assert.equal(tabs.get('a')?.title, '')
})
