import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { NativeTheme } from '../../platform/services/nativeTheme.ts'
import { flushStores } from '../util/store.ts'
import { settings } from './settings.ts'
import { followThemeSetting } from './theme.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-theme-'))
settings.initialize(folder)
after(async () => {
  await flushStores()
  rmSync(folder, { recursive: true })
})

test('the colours follow the setting, the hours of the night, and the system', context => {
  context.mock.timers.enable({ apis: ['setInterval', 'Date'], now: new Date(2026, 0, 5, 21, 59, 55) })
  let tell = () => {}
  const theme: NativeTheme = {
    source: 'light',
    shouldUseDarkColors: undefined,
    onChange(listener) {
      tell = listener
      return () => {}
    },
    applyTo() {},
  }
  followThemeSetting(settings, theme)
  assert.equal(theme.source, 'system')
  assert.equal(settings.get('darkThemeIsActive'), undefined, 'nobody knows yet')

  Object.assign(theme, { shouldUseDarkColors: true })
  tell()
  assert.equal(settings.get('darkThemeIsActive'), true)

  for (const [darkMode, source] of [
    [1, 'dark'],
    [-1, 'light'],
    [true, 'dark'],
    [false, 'system'],
    [0, 'light'],
  ] as const) {
    settings.set('darkMode', darkMode)
    assert.equal(theme.source, source, `darkMode ${darkMode}`)
  }
  context.mock.timers.tick(10_000)
  assert.equal(theme.source, 'dark', 'at ten in the evening')
  context.mock.timers.tick(8 * 3600 * 1000)
  assert.equal(theme.source, 'light', 'at six in the morning')

  settings.set('darkMode', 7)
  context.mock.timers.tick(16 * 3600 * 1000)
  assert.equal(theme.source, 'light', 'an unknown value only stops the clock')
})
