import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseStoreId } from './store.ts'

test('an extension is known by its id, or by its page in the store', () => {
  const id = 'abcdefghijklmnop'.repeat(2)
  const store = 'https://chromewebstore.google.com'
  const pages = [
    ` ${id} `,
    `${store}/detail/${id}`,
    `${store}/detail/a-name/${id}/reviews?hl=de`,
    `https://chrome.google.com/webstore/detail/${id}`,
  ]
  for (const page of pages) assert.equal(parseStoreId(page), id, page)
  const others = [
    `${store}/search/${id}`,
    `${store}/detail/a-name`,
    `${store}:444/detail/${id}`,
    `${store.replace('https', 'http')}/detail/${id}`,
    `https://chromewebstore.google.com.evil.example/detail/${id}`,
    `https://evil.example/detail/${id}`,
    `https://chrome.google.com/detail/${id}`,
    `${id}q`,
    undefined,
  ]
  for (const other of others) assert.equal(parseStoreId(other), null, other)
})
