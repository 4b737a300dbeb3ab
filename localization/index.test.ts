import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fill, l } from './index.ts'

test('values take the place of the placeholders', () => {
  const cases: [actual: string, expected: string][] = [
    [fill(l('taskDescriptionTwo'), { '%t': ['News', 'Mail'] }), 'News and Mail'],
    [fill(l('taskDescriptionThree'), { '%t': ['News', 'Mail'], '%n': 3 }), 'News, Mail, and 3 more'],
    [fill(l('taskDescriptionTwo'), { '%t': ['Up %t', "$& and $'"] }), "Up %t and $& and $'"],
    [fill(l('findMatchesPlural'), { '%i': 0, '%t': 0 }), '0 of 0 matches'],
    [fill(l('searchWith'), { '%s': '' }), 'Search with '],
    [fill(l('customSearchEngineDescription'), {}), 'Replace the search term with %s'],
  ]
  for (const [actual, expected] of cases) assert.equal(actual, expected)
})
