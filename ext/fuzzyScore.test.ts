import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fuzzyScore } from './fuzzyScore.ts'

test('rates how well typed characters fit, from nothing to the same text', () => {
  const text = 'github com project'
  const ascending = ['tcmj', 'ghcoj', 'gh co', 'github com', text].map(query => fuzzyScore(text, query))
  assert.deepEqual(
    ascending,
    ascending.toSorted((a, b) => a - b),
  )
  assert.equal(ascending.at(-1), 1)
  for (const query of ['', 'buhtig', 'githubx']) assert.equal(fuzzyScore(text, query), 0)
})
