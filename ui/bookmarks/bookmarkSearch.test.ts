import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseBookmarkSearch, withoutTag } from './bookmarkSearch.ts'

test('words and tags are told apart, and a tag goes without hurting another', () => {
  const cases: [text: string, words: string, tags: string[]][] = [
    ['', '', []],
    ['green  tea #work ', 'green  tea', ['work']],
    ['#work #wor # c#', '# c#', ['work', 'wor']],
  ]
  for (const [text, words, tags] of cases) assert.deepEqual(parseBookmarkSearch(text), { words, tags }, text)
  assert.equal(withoutTag('#work tea #wor', 'wor'), '#work tea')
})
