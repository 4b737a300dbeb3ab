import assert from 'node:assert/strict'
import { test } from 'node:test'
import { newFolderName } from './unpacked.ts'

test("a folder's name is made of the extension's words", () => {
  const cases = {
    'My first, "great" one!': 'my-first-great-one',
    ' ': 'my-extension',
    Ünïcode: 'n-code',
    [`${'a'.repeat(39)} b`]: 'a'.repeat(39),
  }
  for (const [name, folder] of Object.entries(cases)) assert.equal(newFolderName(name), folder)
})
