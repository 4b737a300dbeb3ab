import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isSensitive } from './sensitiveNames.ts'

test('codes are known by whole words, card numbers also inside a name', () => {
  for (const names of [
    'Card number',
    'card_number',
    'CardNumber',
    'card-num',
    'credit_card_number',
    'creditCardNumber',
    'x PIN',
    'Security code',
    'user-otp',
    'Enter the 6-digit code',
  ])
    assert.ok(isSensitive('', names), names)
  for (const names of ['shipping', 'user_pin', 'card holder', 'discard number'])
    assert.ok(!isSensitive('', names), names)
  assert.ok(isSensitive('billing cc-csc', ''))
})
