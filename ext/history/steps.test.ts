import assert from 'node:assert/strict'
import { test } from 'node:test'
import { errorPageFor } from '../netErrors/errorPage.ts'
import { historySteps } from './steps.ts'

const [a, b, c] = ['http://a.test/', 'http://b.test/', 'http://c.test/']
const failed = errorPageFor(-102, b)
const reader = `zuli://app/reader/index.html?url=${encodeURIComponent(b)}`

const cases: [name: string, history: string[], expected: number][] = [
  ['a page', [a, b], -1],
  ['an error page', [a, b, failed], -2],
  ['an error page whose address never loaded', [a, failed], -1],
  ['a page that needed two tries', [a, b, failed, b, failed, b], -5],
  ['a page after an error page', [a, b, failed, c], -2],
  ['a page after an error page that took the place of its address', [a, failed, c], -1],
  ['a page whose error page took the place of its address', [a, failed, b], -2],
  ['a first page that needed two tries', [b, failed, b], 0],
  ['a first page that never loaded', [b, failed], 0],
  ['the first page of a private tab', ['zuli://app/pages/newtab/index.html', a], 0],
  ['a page after one that has crashed', [failed, c], -1],
  ['a reader view', [a, b, reader], -2],
  ['a page after a reader view', [a, b, reader, c], -1],
]

for (const [name, addresses, expected] of cases) {
  test(`"back" from ${name} goes ${-expected} back`, () => {
    const entries = addresses.map(url => ({ url, title: '' }))
    assert.equal(historySteps.back({ activeIndex: entries.length - 1, entries }), expected)
  })
}

const forwards: [name: string, history: string[], expected: number][] = [
  ['a page', [a, b, c], 1],
  ['a reader view', [a, b, reader, c], 2],
  ['a page that could not be had, which is tried again', [a, b, failed, c], 1],
  ['a page that needed two tries', [a, b, failed, b, c], 3],
  ['nothing', [a], 0],
]

for (const [name, addresses, expected] of forwards) {
  test(`"forward" to ${name} goes ${expected} forward`, () => {
    const entries = addresses.map(url => ({ url }))
    assert.equal(historySteps.forward({ activeIndex: 0, entries }), expected)
  })
}

test('"forward" passes the error page of an earlier try, once the page is there', () => {
  const entries = [a, b, failed, c].map(url => ({ url }))
  assert.equal(historySteps.forward({ activeIndex: 1, entries }), 2)
})
