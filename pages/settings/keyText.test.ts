import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultKeyMap } from '../../ext/keyMap/keyMap.ts'
import { formatCamelCase, formatKeyValue, type KeyboardPlatform, parseKeyInput } from './keyText.ts'

test('combinations are shown with the names that the keys have there', () => {
  const previousTab = defaultKeyMap.switchToPreviousTab
  const cases: [KeyboardPlatform, string][] = [
    ['windows', 'alt+ctrl+left, shift+ctrl+tab, shift+ctrl+pageup, shift+ctrl+['],
    ['linux', 'alt+ctrl+left, shift+ctrl+tab, shift+ctrl+pageup, shift+ctrl+['],
    ['mac', 'option+command+left, shift+ctrl+tab, shift+command+pageup, shift+command+['],
  ]
  for (const [platform, text] of cases) assert.equal(formatKeyValue(previousTab, platform), text)
  assert.equal(formatKeyValue('super+e', 'windows'), 'win+e')
  assert.equal(formatKeyValue('super+e', 'linux'), 'super+e')
})

test('typed combinations are stored in the words of the key map', () => {
  const cases: [string, KeyboardPlatform, string | string[] | undefined][] = [
    ['Shift+Ctrl+P', 'windows', 'shift+mod+p'],
    ['Shift + Cmd+ P', 'mac', 'shift+mod+p'],
    ['ctrl+tab', 'mac', 'ctrl+tab'],
    ['alt+control+left, f5,', 'linux', ['option+mod+left', 'f5']],
    ['win+e', 'linux', 'super+e'],
    ['ctrl+k\nf6', 'linux', ['mod+k', 'f6']],
    [' , ,', 'linux', undefined],
  ]
  for (const [typed, platform, stored] of cases) {
    assert.deepEqual(parseKeyInput(typed, platform), stored, typed)
  }
})

test('actions are named in words', () => {
  assert.equal(formatCamelCase('switchToNextTab'), 'Switch To Next Tab')
  assert.equal(formatCamelCase('copyPageURL'), 'Copy Page URL')
})
