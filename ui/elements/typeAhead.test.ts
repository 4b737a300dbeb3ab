import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createTypeAhead } from './typeAhead.ts'

const rows = ['Close', 'Close other tabs', 'Copy', 'Duplicate']

/** The rows reached by typing the letters without a pause. */
function type(letters: string, from = -1): (string | undefined)[] {
  const find = createTypeAhead()
  let current = from
  return [...letters].map(letter => {
    current = find(letter, rows, current)
    return rows[current]
  })
}

test('letters typed in a row narrow the search', () => {
  assert.deepEqual(type('cop'), ['Close', 'Copy', 'Copy'])
  assert.deepEqual(type('Close o').at(-1), 'Close other tabs')
  assert.deepEqual(type('x'), [undefined])
})

test('one letter again and again walks through its rows', () => {
  assert.deepEqual(type('cccc'), ['Close', 'Close other tabs', 'Copy', 'Close'])
})
