import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow()
const { cleanShortcuts, isShortcutAddress } = await import('./shortcuts.ts')

test('only what can be shown is taken from a stored list', () => {
  const url = 'https://example.com/'
  const stored = [
    null,
    'text',
    { name: 'No address' },
    { name: ' ', url },
    { name: 'Script', url: 'javascript:alert(1)' },
    { name: `Two\twords and ${'x'.repeat(50)}`, url: ` ${url} `, icon: '../secret.svg' },
    { name: 'Again', url },
    { name: 'Without the slash', url: 'https://example.com', icon: 'ext/corvella/sites/mdn.svg' },
  ]
  assert.deepEqual(cleanShortcuts(stored), [
    { name: `Two words and ${'x'.repeat(26)}`, url, icon: null },
    { name: 'Without the slash', url: 'https://example.com', icon: 'ext/corvella/sites/mdn.svg' },
  ])
  assert.deepEqual(cleanShortcuts({ name: 'No list' }), [])
})

test('a list ends after 24 shortcuts', () => {
  const many = Array.from({ length: 30 }, (_, index) => ({ name: 'Site', url: `https://${index}.example/` }))
  assert.equal(cleanShortcuts(many).length, 24)
})

test('a web address has a scheme of the web', () => {
  const addresses = ['https://example.com', 'localhost:3000', 'file:///etc/passwd', 'example.com', '']
  assert.deepEqual(addresses.map(isShortcutAddress), [true, false, false, false, false])
})
