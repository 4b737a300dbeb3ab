import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rankSuggestions } from './rankSuggestions.ts'

test('a word with two letters in the wrong order comes first', () => {
  assert.deepEqual(rankSuggestions('Teh', ['Ten', 'Eh', 'The', 'Tea']), ['The', 'Ten', 'Eh', 'Tea'])
})
