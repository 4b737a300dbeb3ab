import assert from 'node:assert/strict'
import { test } from 'node:test'
import { clampRatio, layOutPanes, ratioAt } from './panes.ts'

const area = { x: 0, y: 96, width: 808, height: 600 }

test('both panes and the gap fill the width under the header', () => {
  assert.deepEqual(layOutPanes(area, 0.5), {
    a: { x: 0, y: 124, width: 400, height: 572 },
    b: { x: 408, y: 124, width: 400, height: 572 },
  })
  const { a, b } = layOutPanes({ ...area, x: 50 }, 0.3)
  assert.deepEqual([a.x, a.width, b.x, b.width], [50, 240, 298, 560])
})

test('an area too small for two pages still gives each a pixel', () => {
  const { a, b } = layOutPanes({ x: 0, y: 0, width: 5, height: 10 }, 0.2)
  for (const pane of [a, b]) assert.deepEqual([pane.width, pane.height], [1, 1])
})

test('the divider follows the pointer and leaves each pane a fifth', () => {
  assert.equal(ratioAt(404, area), 0.5)
  assert.equal(ratioAt(0, area), 0.2)
  assert.equal(ratioAt(5000, area), 0.8)
  assert.deepEqual([0.95, 0.37, undefined, '0.3', Number.NaN].map(clampRatio), [0.8, 0.37, 0.5, 0.5, 0.5])
})
