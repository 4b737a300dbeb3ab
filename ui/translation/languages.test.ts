import assert from 'node:assert/strict'
import { test } from 'node:test'
import { listLanguages } from './languages.ts'

test("the user's own languages and English come first, and each of the 21 once", () => {
  const [top, others] = listLanguages(['fr-CA', 'ja', 'de', 'fr'], 'de')
  assert.deepEqual(
    top.map(({ name }) => name),
    ['Deutsch', 'Französisch', 'Englisch'],
  )
  assert.equal(others.length, 18)
  assert.deepEqual(
    listLanguages(['tr', 'en-GB'], 'en')[0].map(({ code }) => code),
    ['en', 'tr'],
  )
})
