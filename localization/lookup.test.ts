import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Translations } from './language.ts'
import { translations as english } from './languages/en-US.ts'
import { findText, languageFor } from './lookup.ts'

test('a code gets the exact language, else its base language, else English', () => {
  const cases = [
    ['de', 'de'],
    ['de-AT', 'de'],
    ['ar-EG', 'ar'],
    ['es-419', 'es'],
    ['pt-PT', 'pt-PT'],
    ['en-GB', 'en-US'],
    ['zh-HK', 'en-US'],
    ['pt', 'en-US'],
    ['', 'en-US'],
    ['../main', 'en-US'],
  ] as const
  for (const [code, expected] of cases) assert.equal(languageFor(code).identifier, expected, code)
})

test('a text that is absent or empty comes from English', () => {
  const arabic: Translations = {
    goBack: 'رجوع',
    goForward: '',
    undo: null,
    taskDeleteWarning: { unsafeHTML: null },
  }
  const ids = ['goBack', 'goForward', 'undo', 'redo', 'taskDeleteWarning', 'noSuchText', 'constructor']
  assert.deepEqual(
    ids.map(id => findText([arabic, english], id)),
    ['رجوع', 'Go Forward', 'Undo', 'Redo', english.taskDeleteWarning, undefined, undefined],
  )
})
