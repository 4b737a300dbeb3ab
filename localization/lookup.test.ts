import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findText, type LanguageTable, languagesFor } from './lookup.ts'

const table: LanguageTable = {
  ar: {
    name: 'Arabic',
    identifier: 'ar',
    rtl: true,
    translations: { goBack: 'رجوع', goForward: '', undo: null, taskDeleteWarning: { unsafeHTML: null } },
  },
  'en-US': {
    name: 'English',
    identifier: 'en-US',
    translations: {
      goBack: 'Go Back',
      goForward: 'Go Forward',
      undo: 'Undo',
      redo: 'Redo',
      taskDeleteWarning: { unsafeHTML: 'Deleted. <a>Undo?</a>' },
    },
  },
  es: { name: 'Spanish', identifier: 'es', translations: { goBack: 'Atrás', undo: 'Deshacer' } },
  'es-MX': { name: 'Spanish (Mexico)', identifier: 'es-MX', translations: { goBack: 'Regresar' } },
  'pt-BR': { name: 'Português', identifier: 'pt-BR', translations: { goBack: 'Voltar' } },
}

test('a text comes from the exact language, then the base language, then English', () => {
  const cases = [
    ['es-MX', 'goBack', 'Regresar'],
    ['es-MX', 'undo', 'Deshacer'],
    ['es-MX', 'redo', 'Redo'],
    ['es-419', 'goBack', 'Atrás'],
    ['en-GB', 'goBack', 'Go Back'],
    ['pt', 'goBack', 'Go Back'],
    ['constructor', 'goBack', 'Go Back'],
    ['es', 'noSuchText', undefined],
    ['es', 'constructor', undefined],
  ] as const
  for (const [code, id, expected] of cases) {
    assert.equal(findText(languagesFor(table, code), id), expected, `${id} in ${code}`)
  }
})

test('an empty entry counts as missing', () => {
  const arabic = languagesFor(table, 'ar')
  const ids = ['goForward', 'undo', 'redo', 'taskDeleteWarning']
  assert.deepEqual(
    ids.map(id => findText(arabic, id)),
    ['Go Forward', 'Undo', 'Redo', { unsafeHTML: 'Deleted. <a>Undo?</a>' }],
  )
})
