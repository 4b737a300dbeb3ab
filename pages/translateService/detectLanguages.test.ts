import assert from 'node:assert/strict'
import { test } from 'node:test'
import { detectLanguages } from './detectLanguages.ts'

const ESTONIAN =
  'Majakavaht ronis igal õhtul trepist üles ja kirjutas ilma paksu raamatusse, mida keegi ei lugenud. '
const GERMAN = 'Der Wärter stieg jeden Abend die Treppe hinauf und schrieb das Wetter in ein dickes Buch. '

test('a short text takes the language of all, a long one has its own', () => {
  assert.deepEqual(detectLanguages(['Start', GERMAN.repeat(20), ESTONIAN.repeat(3)]), ['de', 'de', 'et'])
  assert.deepEqual(detectLanguages(['abc']), [undefined])
})
