import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSnippet } from './snippet.ts'

const count = (from: number, to: number): string =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index).join(' ')

test('shows the passage that holds the most words of the query', () => {
  const text = `Lamp ${count(1, 30)} Green, lamps ${count(31, 60)} green`
  assert.deepEqual(createSnippet(text, 'lamp green'), {
    searchSnippet: `29 30 Green, lamps ${count(31, 43)}...`,
    searchFragment: { contextBefore: '30', fragment: 'Green, lamps', contextAfter: '31' },
  })
})

test('begins with a sentence when one begins shortly before', () => {
  const text = `${count(1, 20)}. ${count(21, 26)} lamp ${count(27, 60)}`
  assert.match(createSnippet(text, 'lamp').searchSnippet!, /^21 22 .* lamp 27 /)
})

test('begins with the text when the match stands there', () => {
  assert.deepEqual(createSnippet('Lamps burn.', 'lamp'), {
    searchSnippet: 'Lamps burn....',
    searchFragment: { contextBefore: undefined, fragment: 'Lamps', contextAfter: 'burn.' },
  })
})

test('numbers and dashes match nothing', () => {
  const { searchFragment } = createSnippet('200 - all is well, 500 - an error here', 'error 404 -')
  assert.equal(searchFragment!.fragment, 'error')
  assert.deepEqual(createSnippet('200 - all is well', 'error 404 -'), {})
})
