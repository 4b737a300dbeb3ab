import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shortSizeText } from './sizeText.ts'

test('sizes are short, and written as the language writes numbers', () => {
  const expected = { 0: '0 B', 900: '900 B', 949: '0,9 KB', 1536: '1,5 KB', 1048576: '1 MB' }
  for (const [bytes, text] of Object.entries(expected)) assert.equal(shortSizeText(Number(bytes), 'de'), text)
})
