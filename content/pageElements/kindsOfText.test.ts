import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isLasting, withoutNews } from './kindsOfText.ts'

const NAMES =
  'Teapot|In stock|Room 12|web-1|#12|#1002|4711|10.0.0.1|iPhone 15|Tea 500 g|12 Main St|Gift card 20 €|INV-12'
const NEWS =
  '3 left|128 reviews|(3)|(1005)|+3|12 %|4.5|12 €|from 12 €|$12.50|1299 €|10:30|Thu, Dec 31|31 Dec 2026|12/31/26|15.12.|Updated 2 hours ago|vor 12 Stunden|—'

test('a name may have a number in it, and a price, a date or a count is no name', () => {
  const texts = [NAMES, NEWS].map(each => each.split('|'))
  assert.deepEqual(texts.flat().filter(isLasting), texts[0])
})

test('a number before a price is no part of it', () => {
  assert.equal(withoutNews('INV-880, €24.50'), 'INV-880,')
})
