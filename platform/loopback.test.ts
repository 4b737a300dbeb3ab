import assert from 'node:assert/strict'
import { test } from 'node:test'
import { offerOnLoopback } from './loopback.ts'

test('an answer is given once, and only under its own address', async () => {
  const address = await offerOnLoopback({ status: 200, headers: {}, body: Buffer.from('secret') })
  const texts = []
  for (const url of [new URL('/', address), address, address]) texts.push(await (await fetch(url)).text())
  assert.deepEqual(texts, ['', 'secret', ''])
})
