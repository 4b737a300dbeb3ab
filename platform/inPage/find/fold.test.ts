import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fold } from './fold.ts'

test('a text is found as people type it, and at its own place', () => {
  const cases: [text: string, typed: string, found: string | undefined][] = [
    ['Un Café noir', 'cafe', 'Café'],
    ['un cafe\u0301 noir', 'café no', 'cafe\u0301 no'],
    ['It’s here', "it's", 'It’s'],
    ['so\u00adft hy\u00adphen', 'hyphen', 'hy\u00adphen'],
    ['İstanbul and ANKARA', 'ankara', 'ANKARA'],
    ['Die Straße dort', 'strasse', 'Straße'],
    ['ﬁne \n\t words 😀 end', 'fine words 😀', 'ﬁne \n\t words 😀'],
    ['ΟΔΟΣ', 'οδος', 'ΟΔΟΣ'],
    ['がき', 'か', undefined],
    ['мой, моё', 'мои', undefined],
    ['мой, моё', 'мое', 'моё'],
    ['שָׁלוֹם', 'שלום', 'שָׁלוֹם'],
  ]
  for (const [original, typed, expected] of cases) {
    const { text, placeOf } = fold(original, false)
    const needle = fold(typed, false).text
    const at = text.indexOf(needle)
    const found = at < 0 ? undefined : original.slice(placeOf(at), placeOf(at + needle.length, true))
    assert.equal(found, expected, original)
  }
})
