import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chooseTheme } from './chooseTheme.ts'

test('without a choice a viewer is dark from 22:00 to 05:59, and always in dark mode', () => {
  const cases: [chosen: unknown, darkMode: unknown, hour: number, theme: string][] = [
    [undefined, -1, 21, 'light'],
    [undefined, -1, 22, 'dark'],
    [undefined, -1, 5, 'dark'],
    [undefined, 0, 6, 'light'],
    [undefined, 1, 12, 'dark'],
    ['sepia', 1, 23, 'sepia'],
    ['constructor', true, 12, 'dark'],
  ]
  for (const [chosen, darkMode, hour, theme] of cases) {
    assert.equal(
      chooseTheme(chosen, darkMode, new Date(2020, 0, 1, hour, 59)),
      theme,
      `${chosen} ${darkMode} ${hour}`,
    )
  }
})
