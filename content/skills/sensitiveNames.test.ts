import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isSensitive } from './sensitiveNames.ts'

test('codes and card numbers are known by whole words', () => {
  for (const names of [
    'Card number',
    'card_number',
    'CardNumber',
    'card-num',
    'x PIN',
    'Security code',
    'user-otp',
  ])
    assert.ok(isSensitive('', names), names)
  for (const names of ['shipping', 'user_pin', 'card holder', 'discard number'])
    assert.ok(!isSensitive('', names), names)
  assert.ok(isSensitive('billing cc-csc', ''))
})
