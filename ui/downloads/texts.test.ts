import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shortSizeText } from '../util/sizeText.ts'
import { fmtBytes, fmtDate } from './texts.ts'

test('sizes change their unit early in the bar, and lose their decimal from ten on in the list', () => {
  const cases: [bytes: number, bar: string, list: string][] = [
    [0, '0 B', ''],
    [900, '900 B', '900 B'],
    [949, '0.9 KB', '949 B'],
    [1536, '1.5 KB', '1.5 KB'],
    [15_500, '15.1 KB', '15 KB'],
    [1024 ** 2, '1 MB', '1 MB'],
    [1024 ** 5, '1 PB', '1024 TB'],
  ]
  for (const [bytes, ...texts] of cases) assert.deepEqual([shortSizeText(bytes), fmtBytes(bytes)], texts)
})

test('days are those of the calendar, and only another year is named', () => {
  const now = new Date(2030, 0, 1, 0, 5)
  assert.match(fmtDate(new Date(2030, 0, 1).getTime(), now), /^Today /)
  assert.match(fmtDate(new Date(2029, 11, 31, 23, 59).getTime(), now), /^Yesterday /)
  assert.match(fmtDate(new Date(2029, 11, 30, 23, 59).getTime(), now), /2029/)
  assert.doesNotMatch(fmtDate(new Date(2030, 5, 1).getTime(), now), /2030/)
})
