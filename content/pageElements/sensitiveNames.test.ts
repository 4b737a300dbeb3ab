import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isSensitive } from './sensitiveNames.ts'

test('codes are known by whole words, card numbers and passwords also inside a name', () => {
  for (const name of [
    'Card number',
    'card_number',
    'CardNumber',
    'card-num',
    'credit_card_number',
    'creditCardNumber',
    'x PIN',
    'Security code',
    'user-otp',
    'Private key',
    'API-Schlüssel',
    'Recovery code',
    'Enter the 6-digit code',
    'Initial password *',
    'new_password',
    'Passwort wählen',
    'Access token',
    'accessToken',
    'Paste your token here',
  ])
    assert.ok(isSensitive('', ['', name]), name)
  for (const name of [
    'shipping',
    'user_pin',
    'card holder',
    'discard number',
    'Passenger',
    'Password hint',
    'forgot_password_email',
    'Search passwords',
    'Token name',
    'Max tokens',
  ])
    assert.ok(!isSensitive('', [name]), name)
  assert.ok(isSensitive('billing cc-csc', []))
})
