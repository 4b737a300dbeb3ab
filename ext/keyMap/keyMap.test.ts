import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultKeyMap, userKeyMap } from './keyMap.ts'

test('the user map takes what the user has set, and only that', () => {
  const map = userKeyMap({
    addTab: 'mod+y',
    reload: ['f6', 'mod+shift+r'],
    closeTab: '',
    goBack: 7,
    noSuchAction: 'mod+z',
  })
  assert.deepEqual(map, { ...defaultKeyMap, addTab: 'mod+y', reload: ['f6', 'mod+shift+r'] })
  assert.deepEqual(Object.keys(map), Object.keys(defaultKeyMap))
  assert.deepEqual(userKeyMap(undefined), defaultKeyMap)
})
