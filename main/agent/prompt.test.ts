import assert from 'node:assert/strict'
import { test } from 'node:test'
import { tabLine } from './prompt.ts'

test("the line about the tab keeps back a password in the tab's address, and half a character", () => {
  const page = { title: 'In\ud83e', url: 'http://shop.test/in?user=ada&password=hunter22' }
  assert.equal(tabLine(page), 'Current tab: In\ufffd (http://shop.test/in?user=ada&password=REDACTED)\n\n')
})
