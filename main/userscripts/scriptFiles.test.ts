import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toUserscript } from './scriptFiles.ts'

test('the first header block is read as published scripts write it', () => {
  const text = [
    '\uFEFF// ==UserScript==',
    '// @name\t\tTidy up',
    '// @name:de-AT   Aufräumen',
    '// @match\thttps://a.example/*',
    '  // @match https://indented.example/*',
    '//@match https://b.example/*',
    '// @noframes',
    '// @constructor x',
    '// ==/UserScript==',
    '// ==UserScript==',
    '// @match *',
  ].join('\r\n')
  assert.equal(toUserscript('a.js', text, 'en-US')?.name, 'Tidy up')
  const { name, options } = toUserscript('a.js', text, 'de')!
  assert.equal(name, 'Aufräumen')
  assert.deepEqual(options.match, ['https://a.example/*', 'https://b.example/*'])
  assert.deepEqual(options.noframes, ['@noframes'])
})

test('a script without a header runs on the site that its file names', () => {
  const cases = {
    'www.a.example.js': ['*://a.example'],
    'www.global.js': ['*'],
    'www..js': undefined,
    '.js': undefined,
  }
  for (const [file, match] of Object.entries(cases)) {
    assert.deepEqual(toUserscript(file, 'run()', 'en')?.options.match, match, file)
  }
  assert.equal(toUserscript('empty.js', '', 'en'), undefined)
})
