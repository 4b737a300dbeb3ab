import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SavedTab } from '../../messages/tabState.ts'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow()
const { openTabs } = await import('./openTabs.ts')

const tab = (url: string, fields: Partial<SavedTab> = {}) => ({ url, title: '', ...fields }) as SavedTab
const web = (count: number) =>
  Array.from({ length: count }, (_, index) => tab(`https://example.com/${index}`))
const longest = `https://example.com/${'a'.repeat(2028)}`

test('only web pages of tabs that are not private are shared', () => {
  const tabs = [
    tab('https://example.com/', { title: ' Two\nlines ' }),
    tab('https://secret.example/', { private: true }),
    tab(''),
    tab('zuli://app/pages/settings/index.html'),
    tab('file:///home/me/notes.html'),
    tab('ftp://example.com/'),
    tab('zuli://app/reader/index.html?url=https%3A%2F%2Fnews.example%2Fone', { title: 'a'.repeat(300) }),
    tab('zuli://app/reader/index.html?url=https%3A%2F%2Fsecret.example%2F', { private: true }),
    tab(longest),
    tab(`${longest}a`),
  ]
  assert.deepEqual(openTabs([{ name: '  ', tabs }]), {
    tasks: [
      {
        name: null,
        tabs: [
          { url: 'https://example.com/', title: 'Two lines' },
          { url: 'https://news.example/one', title: 'a'.repeat(200) },
          { url: longest, title: '' },
        ],
      },
    ],
  })
})

test('tasks without a shared tab take no room from the others', () => {
  const empty = Array.from({ length: 60 }, () => ({
    name: 'Mail',
    tabs: [tab('https://a.example/', { private: true })],
  }))
  const full = Array.from({ length: 60 }, (_, index) => ({ name: `Task ${index}`, tabs: web(1) }))
  const { tasks } = openTabs([...empty, ...full])
  assert.deepEqual([tasks.length, tasks.at(-1)?.name], [50, 'Task 49'])
})

test('500 tabs are shared at most', () => {
  const sizes = (...counts: number[]) =>
    openTabs(counts.map(count => ({ name: null, tabs: web(count) }))).tasks.map(({ tabs }) => tabs.length)
  assert.deepEqual(sizes(600, 1), [500])
  assert.deepEqual(sizes(499, 3, 1), [499, 1])
})
