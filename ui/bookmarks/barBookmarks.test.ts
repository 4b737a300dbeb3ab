import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Place } from '../../messages/places/places.ts'
import { labelOf, pick } from './barBookmarks.ts'

const place = (id: number, title: string, tags: string[] = []): Place => ({
  id,
  url: `https://www.${id}.example/`,
  title,
  visitCount: 1,
  lastVisit: id,
  isBookmarked: true,
  tags,
})

test('the bar shows its own bookmarks by name, else the ones visited last', () => {
  const many = Array.from({ length: 40 }, (_, index) => place(index, 'any'))
  const recent = pick(many).map(({ id }) => id)
  assert.deepEqual([recent.length, recent[0], recent.at(-1)], [30, 39, 10])

  const tagged = [
    place(50, 'tea', ['BAR']),
    place(51, 'Élan', ['a', 'bookmarks-bar']),
    place(52, 'eel', ['bar']),
  ]
  assert.deepEqual(
    pick([...many, ...tagged]).map(({ title }) => title),
    ['eel', 'Élan', 'tea'],
  )
})

test('a bookmark without a name of its own is called after its site', () => {
  const { url } = place(1, '')
  for (const title of ['', url]) assert.equal(labelOf({ url, title }), '1.example')
  assert.equal(labelOf({ url: 'file:///notes.txt', title: '' }), 'file:///notes.txt')
})
