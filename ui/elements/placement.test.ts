import assert from 'node:assert/strict'
import { test } from 'node:test'
import { placeBeside, placePopover, placeUnder } from './placement.ts'

const window = { width: 500, height: 400 }
const menu = { width: 200, height: 150 }
const rect = (left: number, top: number, width = 0, height = 0) =>
  ({ left, top, width, height, right: left + width, bottom: top + height }) as DOMRectReadOnly

test('a menu opens at the pointer, on the side that has room', () => {
  const places: [string, DOMRectReadOnly, boolean, { x: number; y: number }][] = [
    ['free', rect(100, 100), false, { x: 100, y: 100 }],
    ['near the right and bottom edge', rect(450, 390), false, { x: 250, y: 240 }],
    ['right to left', rect(300, 100), true, { x: 100, y: 100 }],
    ['right to left at the left edge', rect(50, 100), true, { x: 50, y: 100 }],
    ['a submenu without room on its right', rect(260, 100, 200, 30), false, { x: 60, y: 100 }],
  ]
  for (const [name, anchor, isRtl, place] of places) {
    assert.deepEqual(placeBeside(menu, anchor, window, isRtl), place, name)
  }
})

test('a menu too large for either side stays in the window', () => {
  assert.deepEqual(placeBeside({ width: 480, height: 384 }, rect(300, 200), window, false), { x: 12, y: 8 })
})

test('under a button one side is in line with it', () => {
  const under = { y: 76, maxHeight: 316 }
  assert.deepEqual(placeUnder(menu, rect(100, 40, 32, 32), window, false), { x: 100, ...under })
  assert.deepEqual(placeUnder(menu, rect(460, 40, 32, 32), window, false), { x: 292, ...under })
  assert.deepEqual(placeUnder(menu, rect(460, 40, 32, 32), window, true), { x: 292, ...under })
  assert.deepEqual(placeUnder(menu, rect(100, 360, 32, 32), window, false), {
    x: 100,
    y: 206,
    maxHeight: 348,
  })
})

test('a menu too high for the window leaves its button free for a second click', () => {
  const tooLarge = { width: 900, height: 900 }
  assert.deepEqual(placeUnder(tooLarge, rect(300, 40, 32, 32), window, false), {
    x: 8,
    y: 76,
    maxHeight: 316,
  })
  assert.deepEqual(placeUnder(tooLarge, rect(300, 340, 32, 32), window, false), {
    x: 8,
    y: 8,
    maxHeight: 328,
  })
})

test('a popover is in line with its button as far as the margins of the window allow', () => {
  const button = rect(400, 50, 32, 32)
  assert.deepEqual(placePopover(340, button, window, 'right'), { x: 92, y: 88, maxHeight: 296 })
  assert.equal(placePopover(340, button, window, 'left').x, 144)
  assert.equal(placePopover(490, button, window, 'right').x, 16)
})
