import assert from 'node:assert/strict'
import { test } from 'node:test'
import { STORE_URL } from '../../messages/extensions.ts'
import { looksLikeStoreInput } from './storeInput.ts'

test('an id or its page in the store passes, and no other host', () => {
  const id = 'p'.repeat(32)
  const texts = [
    ` ${id} `,
    `${STORE_URL}/detail/name/${id}?hl=de`,
    `https://evil.org/detail/${id}`,
    `${STORE_URL}/${id}z`,
  ]
  assert.deepEqual(texts.map(looksLikeStoreInput), [true, true, false, false])
})
