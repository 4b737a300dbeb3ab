import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Color, dominantColor, type Surroundings, toColorRecord } from './siteColor.ts'

const noon: Surroundings = { hours: 12, isDark: false, dimsAtNight: true }
const brick: Color = { r: 200, g: 100, b: 50 }

/** A picture in one row, from colours and how many pixels each has. */
function picture(...parts: [count: number, r: number, g: number, b: number, alpha?: number][]) {
  const data = parts.flatMap(([count, r, g, b, alpha = 255]) =>
    Array.from({ length: count }, () => [r, g, b, alpha]).flat(),
  )
  return { data: new Uint8ClampedArray(data), width: data.length / 4, height: 1 }
}

test('a site colour follows the time of day and the theme', () => {
  const cases: [change: Partial<Surroundings>, color: string][] = [
    [{}, 'rgb(200,100,50)'],
    [{ hours: 20 }, 'rgb(200,100,50)'],
    [{ hours: 22.75 }, 'rgb(106,53,27)'],
    [{ hours: 5 }, 'rgb(109,55,27)'],
    [{ hours: 0 }, 'rgb(0,0,0)'],
    [{ hours: 0, dimsAtNight: false }, 'rgb(200,100,50)'],
    [{ isDark: true }, 'rgb(120,60,30)'],
    [{ isDark: true, hours: 0, dimsAtNight: false }, 'rgb(120,60,30)'],
  ]
  for (const [change, color] of cases) {
    assert.equal(toColorRecord(brick, { ...noon, ...change }).color, color, JSON.stringify(change))
  }
})

test('text and contrast are those of the adjusted colour', () => {
  const white = { r: 255, g: 255, b: 255 }
  assert.deepEqual(toColorRecord(white, noon), {
    color: 'rgb(255,255,255)',
    textColor: 'black',
    isLowContrast: true,
  })
  assert.deepEqual(toColorRecord(white, { ...noon, isDark: true }), {
    color: 'rgb(153,153,153)',
    textColor: 'black',
    isLowContrast: false,
  })
})

test('a picture is remembered by its colour and not by its ground', () => {
  assert.deepEqual(dominantColor(picture([1000, 255, 255, 255], [100, 200, 50, 50])), {
    r: 200,
    g: 50,
    b: 50,
  })
  assert.deepEqual(dominantColor(picture([100, 0, 0, 0, 0])), { r: 0, g: 0, b: 0 })
  assert.equal(dominantColor(picture()), undefined)
})
