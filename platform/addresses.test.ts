import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isForOtherProgram, isScript } from './addresses.ts'

test('a script is known in every disguise that the engine sees through', () => {
  const scripts = [
    'javascript:alert(1)',
    ' JavaScript:alert(1)',
    'java\nscript:alert(1)',
    '\u0001javascript:1',
    'view-source:javascript:1',
    'View-Source: java\tscript:1',
  ]
  for (const url of scripts) assert.equal(isScript(url), true, JSON.stringify(url))
  for (const url of [
    'https://example.com/javascript:1',
    'view-source:https://example.com',
    'javascript',
    '',
  ]) {
    assert.equal(isScript(url), false, url)
  }
})

test('only schemes that the browser does not know belong to other programs', () => {
  const isForOther = {
    'mailto:a@b': true,
    'steam:run': true,
    'zuli://app/': false,
    'file:///a': false,
    words: false,
  }
  for (const [url, expected] of Object.entries(isForOther))
    assert.equal(isForOtherProgram(url), expected, url)
})
