import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseTags, replaceTag, withBar } from './tags.ts'

test('typed tags are parted at commas and hold no white space', () => {
  assert.deepEqual(parseTags(' to  read,work\n, ,work,'), ['to-read', 'work'])
  assert.equal(parseTags('x'.repeat(101))[0]?.length, 100)
})

test('a tag renamed to one that the bookmark has stays single', () => {
  assert.deepEqual(replaceTag(['work', 'tea', 'job'], 'work', 'job'), ['tea', 'job'])
})

test('a bookmark on the bar keeps the tag that put it there', () => {
  assert.deepEqual(withBar(['a', 'BOOKMARKS-BAR'], true), ['a', 'BOOKMARKS-BAR'])
  assert.deepEqual(withBar(['a'], true), ['a', 'bar'])
  assert.deepEqual(withBar(['Bar', 'a', 'BOOKMARKS-BAR'], false), ['a'])
})
