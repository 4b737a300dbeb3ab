import assert from 'node:assert/strict'
import { test } from 'node:test'
import { limitBounds } from './splitView.ts'

test('a page is placed within reason, in whole pixels, or not at all', () => {
  assert.deepEqual(limitBounds({ x: -20_000, y: 10.5, width: 0, height: 1e9 }), {
    x: -10_000,
    y: 11,
    width: 1,
    height: 20_000,
  })
  assert.equal(limitBounds({ x: 0, y: Number.NaN, width: 100, height: 100 }), undefined)
  assert.equal(limitBounds({ x: 0, y: 0, width: 100 } as never), undefined)
})
