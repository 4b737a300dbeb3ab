import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { test } from 'node:test'
import { lhArgon, lhCheckKdf, lhOpen, lhSeal } from './cryptography.ts'

const WEAKEST = { kdf: 'argon2id', memory: 65_536, iterations: 3, parallelism: 1 }

test('key settings outside the bounds are refused', async () => {
  lhCheckKdf({ ...WEAKEST, memory: 1_048_576, iterations: 20, parallelism: 16 })
  const changes = [
    { kdf: 'pbkdf2' },
    ...[65_535, 1_048_577, 65_536.5, '65536'].map(memory => ({ memory })),
    ...[2, 21].map(iterations => ({ iterations })),
    ...[0, 17].map(parallelism => ({ parallelism })),
  ]
  for (const kdf of [undefined, ...changes.map(change => ({ ...WEAKEST, ...change }))]) {
    assert.throws(() => lhCheckKdf(kdf), /Unsupported key-derivation settings/, JSON.stringify(kdf))
  }
  for (const size of [15, 17]) {
    await assert.rejects(
      lhArgon('secret', randomBytes(size).toString('base64'), lhCheckKdf(WEAKEST)),
      /Unsupported/,
    )
  }
})

test('an envelope opens only as what it was sealed as', () => {
  const key = randomBytes(32)
  const envelope = lhSeal(key, Buffer.from('text'), 'item/1')
  assert.equal(lhOpen(key, envelope, 'item/1').toString(), 'text')
  assert.throws(() => lhOpen(key, envelope, 'item/2'), /authenticate/)
  for (const other of [
    undefined,
    'v1.AAAA',
    `${envelope}.AAAA`,
    envelope.replace('v1', 'v2'),
    'v1.AAAA.AAAA',
  ]) {
    assert.throws(() => lhOpen(key, other, 'item/1'), /Unknown ciphertext format/)
  }
})
