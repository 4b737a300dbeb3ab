import assert from 'node:assert/strict'
import { test } from 'node:test'
import { reduceSuffixList } from './reduce.ts'

test('a published list is reduced to plain suffixes, the long ones included', () => {
  const list = ['// comment', '', 'com', 'co.uk', 'uk', '*.ck', '!www.ck', 'a.b.jp', '*.c.jp', 'рф\r']
  assert.deepEqual(reduceSuffixList(list.join('\n')), [
    '.ck',
    '.uk',
    '.com',
    '.c.jp',
    '.co.uk',
    '.a.b.jp',
    '.xn--p1ai',
  ])
})
