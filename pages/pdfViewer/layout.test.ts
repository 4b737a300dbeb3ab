import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pageScale, pagesInSight } from './layout.ts'

test('a page is fitted to the window, but neither too narrow nor, in a long document, too large', () => {
  const cases: [width: number, windowWidth: number, pageCount: number, scale: string][] = [
    [612, 1920, 200, '1.150'],
    [612, 1920, 201, '1.100'],
    [612, 1000, 1, '1.066'],
    [612, 400, 1, '0.766'],
    [200, 1920, 1, '2.344'],
  ]
  for (const [width, windowWidth, pageCount, scale] of cases) {
    assert.equal(pageScale(width, windowWidth, pageCount).toFixed(3), scale, `${width} in ${windowWidth}`)
  }
})

test('the page being read is the last that starts in the upper half, ends in the lower, or covers the window', () => {
  const scrolledTo = (y: number) =>
    pagesInSight(2000, index => ({ top: index * 1000 - y, bottom: index * 1000 + 990 - y }), 800)
  assert.deepEqual(scrolledTo(0), { inSight: [0], current: 0 })
  assert.deepEqual(scrolledTo(1_500_500), { inSight: [1500, 1501], current: 1500 })
  assert.deepEqual(scrolledTo(1_500_700), { inSight: [1500, 1501], current: 1501 })
  assert.deepEqual(scrolledTo(1_999_200), { inSight: [1999], current: 1999 })
})
