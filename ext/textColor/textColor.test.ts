import assert from 'node:assert/strict'
import { test } from 'node:test'
import { runNetwork } from './textColor.ts'

const text = (r: number, g: number, b: number) =>
  runNetwork({ r: r / 255, g: g / 255, b: b / 255 }).black > 0.5 ? 'black' : 'white'

test('greys change their text between 160 and 161', () => {
  const greys = Array.from({ length: 256 }, (_, level) => text(level, level, level))
  assert.equal(greys.indexOf('black'), 161)
  assert.equal(greys.lastIndexOf('white'), 160)
})

test('pure colours', () => {
  const colors: Record<string, string> = {
    red: text(255, 0, 0),
    green: text(0, 255, 0),
    blue: text(0, 0, 255),
    yellow: text(255, 255, 0),
    cyan: text(0, 255, 255),
    magenta: text(255, 0, 255),
  }
  assert.deepEqual(colors, {
    red: 'white',
    green: 'black',
    blue: 'white',
    yellow: 'black',
    cyan: 'black',
    magenta: 'white',
  })
})
