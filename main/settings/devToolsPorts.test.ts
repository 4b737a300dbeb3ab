import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chooseTabsPort } from './devToolsPorts.ts'

test("a port that a program may take is used, and else the one after the engine's", () => {
  const asked = [undefined, '', 80, 65536, 1024.5, 'abc', '1024', 65535]
  assert.deepEqual(
    asked.map(port => chooseTabsPort(port, 9222)),
    [9223, 9223, 9223, 9223, 9223, 9223, 1024, 65535],
  )
})
