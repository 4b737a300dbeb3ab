import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MAX_IMAGE_LENGTH, PNG_PREFIX } from '../../messages/agent.ts'
import { validImages } from './images.ts'

test('of what comes with a task, the first three PNG addresses are kept', () => {
  const largest = PNG_PREFIX.padEnd(MAX_IMAGE_LENGTH, 'A')
  const good = [largest, `${PNG_PREFIX}AA==`, `${PNG_PREFIX}B+/9`]
  const bad = [`${largest}A`, 'data:image/jpeg;base64,AAAA', `${PNG_PREFIX}AA\nAA`, PNG_PREFIX, 7]
  assert.deepEqual(validImages([...bad, ...good, `${PNG_PREFIX}CCCC`]), good)
  assert.deepEqual(validImages('no list'), [])
})
