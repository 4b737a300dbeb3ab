import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow()
const { formatRelativeDate } = await import('./formatRelativeDate.ts')
const { addressOfPassage } = await import('../searchbarPlugins/passageAddress.ts')
const { splitAtTerms } = await import('./searchbarItem.ts')
const { searchbarUtils } = await import('./searchbarUtils.ts')

test('a title loses the name of its site and nothing else', () => {
  const titles = {
    'Title | Site': 'Title ',
    'How to write a parser in an afternoon - Example Blog': 'How to write a parser in an afternoon',
    'News: a long subtitle about many things': 'News: a long subtitle about many things',
    'https://example.com/a|b': 'https://example.com/a|b',
    Title: 'Title',
  }
  for (const [title, real] of Object.entries(titles)) assert.equal(searchbarUtils.getRealTitle(title), real)
})

test('words stand out wherever they are, as they are written there', () => {
  assert.deepEqual(splitAtTerms('xAbyab', ['ab']), ['x', 'Ab', 'y', 'ab', ''])
  assert.deepEqual(splitAtTerms('a.b (a*b)', ['(a*', '.']), ['a', '.', 'b ', '(a*', 'b)'])
  assert.deepEqual(splitAtTerms('text', []), ['text'])
})

test('a passage becomes part of an address that has no such part yet', () => {
  const passage = { contextBefore: 'a-b', fragment: 'c d' }
  assert.equal(addressOfPassage('https://a.example/', passage), 'https://a.example/#:~:text=a%2db-,c%20d')
  assert.equal(
    addressOfPassage('https://a.example/', { fragment: 'c', contextAfter: 'd' }),
    'https://a.example/#:~:text=c,-d',
  )
  assert.equal(addressOfPassage('https://a.example/#top', passage), 'https://a.example/#top')
})

test('times are told as people tell them', () => {
  const minute = 60_000
  const hour = 60 * minute
  const at = (clock: string, age: number) => {
    const now = new Date(`2025-04-10T${clock}`).getTime()
    mock.timers.enable({ apis: ['Date'], now })
    const text = formatRelativeDate(now - age)
    mock.timers.reset()
    return text
  }
  const cases: [clock: string, age: number, text: string][] = [
    ['12:00', minute, 'Just now'],
    ['12:00', minute + 1, 'A few minutes ago'],
    ['12:00', 2 * hour, 'Today'],
    ['12:00', 13 * hour, 'Yesterday'],
    ['00:30', 40 * minute, 'In the past hour'],
    ['00:30', 2 * hour, 'Yesterday'],
    ['12:00', 50 * hour, 'In the past week'],
    ['12:00', 20 * 24 * hour, 'In the past month'],
    ['12:00', 31 * 24 * hour, 'March 2025'],
    ['12:00', -40 * 24 * hour, 'May 2025'],
  ]
  for (const [clock, age, text] of cases) assert.equal(at(clock, age), text)
})
