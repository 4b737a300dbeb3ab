import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { test } from 'node:test'
import type { Markup, Translations } from './language.ts'
import { translations as english } from './languages/en-US.ts'
import { languages } from './list.ts'
import { findText } from './lookup.ts'

/** What a translation has to keep of a text. Placeholders may change places, and a label in a tag is translated. */
function frameOf(entry: string | Markup) {
  const text = typeof entry === 'string' ? entry : entry.unsafeHTML
  return {
    isMarkup: typeof entry !== 'string',
    placeholders: text.match(/%[a-z]/g)?.sort(),
    tags: text.replace(/aria-label="[^"]+"/g, 'aria-label').match(/<[^>]*>/g),
    addresses: text.match(/https:[\w/.#-]*\w/g),
    namesProgram: text.includes('Corvell'),
  }
}

test('the list names every file of texts, in the order of the codes', () => {
  const files = readdirSync(new URL('languages', import.meta.url)).filter(name => !name.endsWith('.test.ts'))
  assert.deepEqual(
    languages.map(({ identifier }) => `${identifier}.ts`),
    files.sort(),
  )
})

// An id that a language lacks is no fault: English stands in until it is translated.
for (const { identifier } of languages) {
  test(`${identifier} has only ids of English, with their placeholders and markup`, async () => {
    const { translations }: { translations: Translations } = await import(`./languages/${identifier}.ts`)
    for (const id of Object.keys(translations)) {
      const original = findText([english], id)
      assert(original, `English has no ${id}`)
      assert.deepEqual(
        { id, ...frameOf(findText([translations], id) ?? original) },
        { id, ...frameOf(original) },
      )
    }
  })
}
