import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createInternalPages, toEngineAddress } from './internalPages.ts'
import type { PageRequest } from './requests.ts'

test("a page of the browser's own comes however often the program asks before it is there, and to no web page", async () => {
  const { step, allow, committed } = createInternalPages(import.meta.dirname)
  const url = toEngineAddress('zuli://app/reader/index.html?url=a')
  const ask = async () => (await step({ url, type: 'Document', frameId: 'tab' } as PageRequest))?.action
  committed('tab', 'https://a.test/')
  assert.equal(await ask(), 'stay')
  allow('tab', url)
  // The second load can be allowed before the first one has asked.
  allow('tab', url)
  assert.deepEqual([await ask(), await ask()], ['missing', 'missing'])
  committed('tab', url)
  committed('tab', 'https://a.test/')
  assert.equal(await ask(), 'stay')
})
