import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isTooShort } from '../../ext/syncPassphrase.ts'
import { strengthOf } from './passphrase.ts'

test('a passphrase gets stronger with its length, its kinds of characters and its words', () => {
  const expected: Record<string, ReturnType<typeof strengthOf>> = {
    '': undefined,
    'Ab1!Ab1!Ab1': 'weak',
    abcdefghijkl: 'weak',
    abcdefghijkL: 'fair',
    abcdefghijklmnoP: 'strong',
    'four tiny odd cats': 'strong',
    'go to it by': 'weak',
    'a bc def ghi': 'strong',
    ' abcdef ghijk ': 'fair',
    '😀😀😀😀😀😀a': 'weak',
  }
  const found = Object.keys(expected).map(text => [text, strengthOf(text)])
  assert.deepEqual(Object.fromEntries(found), expected)
})

test('its length counts letters with their accents as one', () => {
  assert.deepEqual(['e\u0301'.repeat(7), 'e\u0301'.repeat(8), '😀'.repeat(7), 'abcdefgh'].map(isTooShort), [
    true,
    false,
    true,
    false,
  ])
})
