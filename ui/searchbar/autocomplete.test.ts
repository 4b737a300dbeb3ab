import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow()
const { autocomplete, autocompleteURL } = await import('./autocomplete.ts')

/** A text field with the caret, or the selection up to the end, at the bar. */
function field(text: string): HTMLInputElement {
  const start = text.indexOf('|')
  const value = text.replace('|', '')
  const input = {
    value,
    selectionStart: start,
    selectionEnd: start,
    dataset: {},
    setSelectionRange: (from: number, to: number) =>
      Object.assign(input, { selectionStart: from, selectionEnd: to }),
  }
  return input as unknown as HTMLInputElement
}

const shown = ({ value, selectionStart }: HTMLInputElement) =>
  `${value.slice(0, selectionStart!)}|${value.slice(selectionStart!)}`

test('an address completes in the form that was begun, and leads to the page that it was found for', () => {
  const page = 'https://www.example.com/path'
  const cases: [typed: string, address: string, shown: string, opens: string | undefined, answer: number][] =
    [
      ['exa', page, 'exa|mple.com', 'https://example.com/', 0],
      ['EXA', page, 'EXA|mple.com', 'https://example.com/', 0],
      ['www.ex', page, 'www.ex|ample.com', 'https://www.example.com/', 0],
      ['example.com/pa', page, 'example.com/pa|th', page, 1],
      ['https://www.ex', page, 'https://www.ex|ample.com/path', page, 1],
      ['exa', 'https://example.com/', 'exa|mple.com', 'https://example.com/', 1],
      ['exa', 'https://example.com/?q=1', 'exa|mple.com', 'https://example.com/', 0],
      ['localhost:30', 'http://localhost:3000/app', 'localhost:30|00', 'http://localhost:3000/', 0],
      ['local', 'http://www.localhost:3000/app', 'local|host:3000', 'http://localhost:3000/', 0],
      [
        'example.com/wa',
        'https://example.com/watch?v=1',
        'example.com/wa|tch?v=1',
        'https://example.com/watch?v=1',
        1,
      ],
      ['https://example.com', page, 'https://example.com|', undefined, -1],
      ['https://www.example.com', page, 'https://www.example.com|', 'https://www.example.com/', 0],
      ['http://example.com', page, 'http://example.com|', undefined, -1],
      ['example.com', page, 'example.com|', 'https://example.com/', 0],
      ['wiki.corp/', 'http://wiki.corp/team', 'wiki.corp/|', 'http://wiki.corp/', 0],
      ['wiki.corp/', 'http://wiki.corp/', 'wiki.corp/|', 'http://wiki.corp/', 1],
      [
        'example.com/path',
        'https://www.example.com/path',
        'example.com/path|',
        'https://www.example.com/path',
        1,
      ],
      ['example.com/path', `${page}?page=7`, 'example.com/path|', 'https://example.com/path', 0],
      ['example.com/Path', page, 'example.com/Path|', undefined, -1],
      ['https://www.Example.com/path', page, 'https://www.Example.com/path|', page, 1],
      ['example.com/path/', page, 'example.com/path/|', 'https://example.com/path/', 0],
      ['www.shop.test/', 'https://shop.test/', 'www.shop.test/|', undefined, -1],
      ['https://example.com/path', page, 'https://example.com/path|', undefined, -1],
      ['other', page, 'other|', undefined, -1],
      ['set', 'zuli://settings', 'set|', undefined, -1],
    ]
  for (const [typed, address, expected, opens, answer] of cases) {
    const input = field(`${typed}|`)
    assert.equal(autocompleteURL(input, address), answer, typed)
    assert.equal(shown(input), expected)
    assert.equal(input.dataset.autocompleteRef, opens)
  }
})

test('what was typed through a longer completion, and is whole, loses the rest', () => {
  const address = 'http://localhost:3000/users'
  const input = Object.assign(field('http://localhost:3000|/users'), { selectionEnd: address.length })
  assert.equal(autocompleteURL(input, address), 0)
  assert.equal(shown(input), 'http://localhost:3000|')
  assert.equal(input.dataset.autocompleteRef, 'http://localhost:3000/')
})

test('what is pasted, or left after a deletion, gets nothing added, and is still known', () => {
  const site = 'http://wiki.corp/pull/123'
  const answers = ['wiki.corp', 'wiki.corp/pull/12', 'wiki.corp/pull/123'].map(typed => {
    const input = field(`${typed}|`)
    return [autocompleteURL(input, site, false), shown(input), input.dataset.autocompleteRef]
  })
  assert.deepEqual(answers, [
    [0, 'wiki.corp|', 'http://wiki.corp/'],
    [-1, 'wiki.corp/pull/12|', undefined],
    [1, 'wiki.corp/pull/123|', site],
  ])
})

test('nothing changes while the caret stands inside the text', () => {
  const input = field('ex|a')
  input.dataset.autocompleteText = 'before'
  assert.deepEqual(autocomplete(input, [['example']]), { valid: false })
  assert.equal(shown(input), 'ex|a')
  assert.equal(input.dataset.autocompleteText, 'before')
})

test('the first candidate that fits is written, and a later failure takes its marks away', () => {
  const input = field('b|')
  assert.deepEqual(autocomplete(input, [['apple'], ['bar', 'ref'], ['bank']]), { valid: true, matchIndex: 1 })
  assert.deepEqual({ ...input.dataset }, { autocompleteText: 'bar', autocompleteRef: 'ref' })
  assert.deepEqual(autocomplete(input, [['apple']]), { valid: false })
  assert.deepEqual({ ...input.dataset }, {})
})
