import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deriveWrapKey, itemAad, itemId, open, paddedLength, seal, subKeys } from './crypto.ts'

const SYNC_KEY = Buffer.from(Array.from({ length: 32 }, (_, index) => index))

test('keys and ids are those that other programs compute', async () => {
  const keys = subKeys(SYNC_KEY)
  assert.equal(keys.enc.toString('hex'), '8190334d3f5bd9e2ca3a54e39492de593c6d020153c0db219cd29105e5ab7c34')
  assert.equal(itemId(keys, 'history', 'https://example.com/'), '--8F-3v3SmtCG7eOXzjiqpSzLv1-InXWW5C7pT-JBTU')

  const salt = Buffer.from('0123456789abcdef')
  const wrapKey = 'aa6b264e05219145de9ee3be635c6926423619248d53fbe162940b97c1766983'
  // The second as a keyboard for full-width letters gives it.
  for (const passphrase of ['correct horse', 'ｃorrect horse']) {
    const key = await deriveWrapKey(passphrase, salt, 'scrypt', { N: 131_072, r: 8, p: 1 })
    assert.equal(key.toString('hex'), wrapKey)
  }
})

test('a box opens only where it was made for', () => {
  const place = itemAad(1, 'history', 'an id')
  const box = seal(SYNC_KEY, Buffer.from('text'), place)
  assert.equal(open(SYNC_KEY, box, place).toString(), 'text')
  assert.notDeepEqual(seal(SYNC_KEY, Buffer.from('text'), place), box)

  for (const other of [
    itemAad(2, 'history', 'an id'),
    itemAad(1, 'tabs', 'an id'),
    itemAad(1, 'history', 'other'),
  ]) {
    assert.throws(() => open(SYNC_KEY, box, other))
  }
  for (const index of [0, 12, box.length - 1]) {
    const altered = Buffer.from(box)
    altered[index]! ^= 1
    assert.throws(() => open(SYNC_KEY, altered, place))
  }

  const empty = seal(SYNC_KEY, Buffer.alloc(0), place)
  assert.equal(open(SYNC_KEY, empty, place).length, 0)
  assert.throws(() => open(SYNC_KEY, empty.subarray(1), place), /ciphertext too short/)
})

test('a server can ask neither for a weak key nor for all memory', async () => {
  const salt = Buffer.alloc(16)
  for (const [kdf, params] of [
    ['scrypt', undefined],
    ['scrypt', { N: 65_536, r: 8, p: 1 }],
    ['scrypt', { N: 131_073, r: 8, p: 1 }],
    ['scrypt', { N: 131_072, r: 7, p: 2 }],
    ['scrypt', { N: 131_072, r: 8, p: 5 }],
    ['scrypt', { N: 131_072, r: 8.5, p: 1 }],
    ['scrypt', { N: 131_072, r: '8', p: 1 }],
    ['scrypt', { N: 1_048_576, r: 16, p: 1 }],
    ['argon2id', { m: 19_455, t: 2, p: 1 }],
    ['argon2id', { m: 19_456, t: 11, p: 1 }],
    ['pbkdf2', { N: 131_072, r: 8, p: 1 }],
  ] as const) {
    await assert.rejects(deriveWrapKey('correct horse', salt, kdf, params), { name: 'SyncError', status: 0 })
  }
  assert.equal((await deriveWrapKey('correct horse', salt, 'scrypt', { N: 65_536, r: 8, p: 2 })).length, 32)
  assert.equal((await deriveWrapKey('correct horse', salt, 'argon2id', { m: 19_456, t: 2, p: 1 })).length, 32)
})

test('items come in few lengths', () => {
  for (const [length, padded] of [
    [0, 256],
    [256, 256],
    [257, 512],
    [1000, 1024],
    [4096, 4096],
    [4097, 5120],
    [5120, 5120],
    [5121, 6144],
    [8192, 8192],
    [8193, 10_240],
    [16_385, 20_480],
    [32_769, 40_960],
    [57_344, 57_344],
    [57_345, 65_508],
    [65_508, 65_508],
    [65_509, 65_509],
  ] as const) {
    assert.equal(paddedLength(length), padded, String(length))
  }
})
