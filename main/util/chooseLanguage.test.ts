import assert from 'node:assert/strict'
import { test } from 'node:test'
import { languages } from '../../localization/list.ts'
import { chooseLanguage } from './chooseLanguage.ts'

test('every language of the list can be chosen', () => {
  for (const { identifier } of languages) assert.equal(chooseLanguage(identifier, 'fr', 'it-IT'), identifier)
})

test('a setting that names no language leaves the choice to the system', () => {
  for (const chosen of [undefined, null, 7, ['de'], '', 'Deutsch', '../main', 'de\r\nCookie: a', 'de\0']) {
    assert.equal(chooseLanguage(chosen, '', 'it-IT'), 'it-IT', JSON.stringify(chosen))
  }
})

test('the names that systems have for a language become plain codes', () => {
  const cases = [
    ['pt_BR:pt:en', 'en-US', 'pt-BR'],
    [':de_AT.UTF-8@euro', 'en-US', 'de-AT'],
    ['C', 'fr-FR', 'fr-FR'],
    ['', 'zh-Hant-TW', 'zh-TW'],
    ['', 'de-DE-x-lvariant-euro', 'de-DE'],
    ['', 'th-TH-u-ca-buddhist', 'th-TH'],
    ['', 'es-419', 'es-419'],
    ['', 'und', 'en-US'],
  ] as const
  for (const [preferred, locale, expected] of cases) {
    assert.equal(chooseLanguage(undefined, preferred, locale), expected)
  }
})
