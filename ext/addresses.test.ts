import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mayLeadTo, withScheme } from './addresses.ts'

test('only their like lead to local files and to pages of the browser', () => {
  const web = 'https://example.com/'
  const cases: [address: string, from: string, expected: boolean][] = [
    ['http://localhost:3000/', web, true],
    ['mailto:ann@example.com', web, true],
    ['file:///etc/passwd', web, false],
    [' FILE:///etc/passwd', web, false],
    ['view-source:file:///etc/passwd', web, false],
    ['blob:file:///1', web, false],
    ['zuli://settings', web, false],
    ['file:///notes.html', 'file:///index.html', true],
    ['zuli://history', 'zuli://settings', true],
    ['zuli://settings', '', false],
  ]
  for (const [address, from, expected] of cases) assert.equal(mayLeadTo(address, from), expected, address)
})

test('an address without a scheme is one of the web', () => {
  const cases = {
    'example.com/?q=%s': 'https://example.com/?q=%s',
    '1und1.test': 'https://1und1.test',
    'localhost:3000/%s': 'http://localhost:3000/%s',
    '192.168.0.1': 'http://192.168.0.1',
    ' http://example.com ': 'http://example.com',
    '': '',
  }
  for (const [typed, expected] of Object.entries(cases)) assert.equal(withScheme(typed), expected)
})
