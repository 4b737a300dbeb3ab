import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { test } from 'node:test'
import { darkModeOf } from './darkMode.ts'
import { musicVolume } from './launchMusic.ts'
import { STYLES, styleOf } from './styles.ts'

test('a stored value that is no choice stands for the default', () => {
  assert.deepEqual(
    ['ocean', 'Neon', 'Ocean', 7, undefined].map(stored => styleOf(stored).id),
    ['ocean', 'neon', 'neon', 'neon', 'neon'],
  )
  assert.deepEqual([undefined, false, true, 0, '-1', 3].map(darkModeOf), [2, 2, 1, 0, -1, undefined])
  assert.deepEqual([0.3, 0, '1', 2, -1, 'abc', undefined].map(musicVolume), [0.3, 0, 1, 0.5, 0.5, 0.5, 0.5])
})

test('every wallpaper that a style names comes with the browser', () => {
  const missing = STYLES.flatMap(({ ntp }) => ntp ?? []).filter(file => !existsSync(`ext/corvella/${file}`))
  assert.deepEqual(missing, [])
})
