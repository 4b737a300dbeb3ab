import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readableKeys } from './readableKeys.ts'

test('each system names its keys in its own words and order', () => {
  const cases: [keys: string, onLinux: string, onMac: string][] = [
    ['shift+mod+g', 'Ctrl+Shift+G', 'Shift+Cmd+G'],
    ['option+mod+shift+left', 'Ctrl+Alt+Shift+Left', 'Option+Shift+Cmd+Left'],
    ['super+pagedown', 'Win+Pagedown', 'Cmd+Pagedown'],
    ['f5', 'F5', 'F5'],
    ['', '', ''],
  ]
  for (const [keys, onLinux, onMac] of cases) {
    assert.equal(readableKeys(keys, 'linux'), onLinux)
    assert.equal(readableKeys(keys, 'mac'), onMac)
  }
})
