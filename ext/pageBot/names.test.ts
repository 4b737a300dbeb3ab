import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cleanAddress, isBotId, slugify } from './names.ts'

test('a website has one address, however it is typed', () => {
  const cases: [typed: string, kept: string][] = [
    [' HTTPS://Shop.Example:443/Tea/?a=1#top ', 'https://shop.example/Tea'],
    ['http://localhost:8092/', 'http://localhost:8092'],
    ['http://localhost:80//', 'http://localhost'],
    ['localhost:8092/', 'localhost:8092'],
    ['shop/', 'shop'],
  ]
  for (const [typed, kept] of cases) assert.equal(cleanAddress(typed), kept)
})

test('every text gives an id that is free', () => {
  const cases: [text: string, taken: string[], id: string][] = [
    ['Steel & Roofing!', [], 'steel-roofing'],
    ['knowledge-3', ['knowledge-3', 'knowledge-3-2'], 'knowledge-3-3'],
    ['米', ['kb'], 'kb-2'],
    [`${'a'.repeat(29)} b`, [], `${'a'.repeat(29)}-`],
  ]
  for (const [text, taken, id] of cases) {
    assert.equal(slugify(text, taken), id)
    assert.ok(isBotId(id))
  }
  for (const id of ['', '-a', '../x', 'A', 'a'.repeat(41)]) assert.ok(!isBotId(id), id)
})
