import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { openStore, removeUnfinishedFiles, type StoreOptions } from './store.ts'

const inFolder = (name: string) => join(mkdtempSync(join(tmpdir(), 'corvella-store-')), name)
const options = (file: string): StoreOptions<number[]> => ({
  file,
  read: (stored: unknown) => (Array.isArray(stored) ? (stored as number[]) : undefined),
  empty: () => [],
})

test('the file ends with the newest value, whatever was written meanwhile', async () => {
  const file = inFolder('numbers.json')
  const store = openStore({ ...options(file), delay: 0 })
  for (let number = 0; number < 50; number++) {
    store.value.push(number)
    store.save()
    if (number % 10 === 0) await new Promise(resolve => setTimeout(resolve, 1))
  }
  await store.flush()
  assert.equal(JSON.parse(readFileSync(file, 'utf8')).length, 50)
})

for (const damaged of ['{', '"text"', '[1,']) {
  test(`a file that holds ${damaged} is kept aside before anything is written`, async () => {
    const file = inFolder('numbers.json')
    writeFileSync(file, damaged)
    const store = openStore(options(file))
    assert.equal(store.value.length, 0)
    assert.equal(readFileSync(store.damagedCopy!, 'utf8'), damaged)
    store.value.push(1)
    store.save()
    await store.flush()
    assert.equal(readFileSync(file, 'utf8'), '[1]')
  })
}

test('what a killed program had begun to write goes, and nothing else', () => {
  const file = inFolder('numbers.json')
  for (const name of [file, `${file}.3735928559`, `${file}.old`]) writeFileSync(name, '[]')
  removeUnfinishedFiles(dirname(file))
  assert.deepEqual(readdirSync(dirname(file)), ['numbers.json', 'numbers.json.old'])
})
