import assert from 'node:assert/strict'
import { scryptSync } from 'node:crypto'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { PinAnswer } from '../../messages/passwords.ts'
import { openPin } from './pin.ts'

/** PIN "1234"; the hash is that of the reference tool. */
const RECORD = {
  kdf: 'argon2id',
  salt: Buffer.from('0123456789abcdef').toString('base64'),
  hash: 'f336c9cbac7941b6509d584d8175dc7eed03aab5c4a31daa21b416348bb9773f',
}
const MINUTE = 60_000

const legacy = (pin: string) => ({ salt: 'salt', hash: scryptSync(pin, 'salt', 32).toString('hex') })
const said = (answer: PinAnswer) => (answer.ok ? 'ok' : answer.error)

function newPin(record?: unknown) {
  const file = join(mkdtempSync(join(tmpdir(), 'corvella-pin-')), 'passwordPin.json')
  if (record) writeFileSync(file, JSON.stringify(record))
  const states: boolean[] = []
  return { file, states, pin: openPin(file, unlocked => states.push(unlocked)) }
}

test('tries that come together count one by one, and five wrong ones block for 30 seconds', async t => {
  t.mock.timers.enable({ apis: ['Date'] })
  const { pin } = newPin(RECORD)
  const tries = [pin.change('', '5678'), ...['1', '2', '3', '4', '1234'].map(pin.verify)]
  assert.deepEqual((await Promise.all(tries)).map(said), [
    ...[4, 3, 2, 1].map(left => `Wrong PIN. ${left} tries left.`),
    'Too many wrong PINs. Locked for 30 seconds.',
    'Too many wrong PINs. Try again in 30 seconds.',
  ])
  t.mock.timers.tick(28_500)
  assert.equal(said(await pin.verify('1234')), 'Too many wrong PINs. Try again in 2 seconds.')
  t.mock.timers.tick(1500)
  assert.equal(said(await pin.verify('0')), 'Wrong PIN. 4 tries left.')
  assert.equal(said(await pin.verify('1234')), 'ok')
})

test('fifteen minutes without use lock; asking for the status is no use', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { pin, states } = newPin(RECORD)
  await pin.verify('1234')
  t.mock.timers.tick(14 * MINUTE)
  assert.ok(pin.isUnlocked())
  t.mock.timers.tick(14 * MINUTE)
  assert.deepEqual(await pin.status(), { set: true, unlocked: true })
  t.mock.timers.tick(MINUTE)
  assert.deepEqual(states, [true, false])
})

test('a PIN is 4 to 8 digits, and nobody replaces it while it is locked', async () => {
  const { pin } = newPin()
  assert.equal(said(await pin.verify('1234')), 'Create a PIN first.')
  for (const typed of ['123', '123456789', '12a4', '1234\n']) {
    assert.equal(said(await pin.create(typed)), 'The PIN must be 4 to 8 digits.')
  }
  assert.equal(said(await pin.create('12345678')), 'ok')
  pin.lock()
  assert.equal(said(await pin.create('0000')), 'A PIN is already set.')
  assert.equal(said(await pin.change('12345678', '1')), 'The new PIN must be 4 to 8 digits.')
  assert.ok(!pin.unlocked)
})

test('an old record opens and is rewritten; the old default and a damaged file are no PIN', async () => {
  const { pin, file } = newPin(legacy('4321'))
  assert.equal(said(await pin.verify('4321')), 'ok')
  assert.equal(JSON.parse(readFileSync(file, 'utf8')).kdf, 'argon2id')
  pin.lock()
  assert.equal(said(await pin.verify('4321')), 'ok')
  for (const record of [legacy('6294'), 'damaged'])
    assert.equal((await newPin(record).pin.status()).set, false)
})
