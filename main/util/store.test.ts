import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { damagedCopies, openStore, removeUnfinishedFiles, type StoreOptions } from './store.ts'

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

test('a flush with nothing to write does not keep later changes from the disk', async () => {
  const file = inFolder('numbers.json')
  const store = openStore({ ...options(file), indent: 2, mode: 0o600 })
  await store.flush()
  store.value.push(1)
  store.save()
  await store.flush()
  assert.equal(readFileSync(file, 'utf8'), '[\n  1\n]')
  assert.equal(statSync(file).mode & 0o777, 0o600)
})

test('a failed write is reported, and made up for as soon as it can be', async () => {
  const folder = inFolder('folder')
  const file = join(folder, 'numbers.json')
  const errors: Error[] = []
  const store = openStore({ ...options(file), onError: error => errors.push(error) })
  writeFileSync(folder, 'in the way')
  store.value.push(1)
  await assert.rejects(store.commit(), { code: 'EEXIST' })
  assert.equal(errors.length, 1)
  rmSync(folder)
  await store.flush()
  assert.equal(readFileSync(file, 'utf8'), '[1]')
})

for (const damaged of ['{', '"text"', '[1,']) {
  test(`a file that holds ${damaged} is kept aside before anything is written`, async () => {
    const file = inFolder('numbers.json')
    writeFileSync(file, damaged)
    const store = openStore(options(file))
    assert.equal(store.value.length, 0)
    assert.equal(readFileSync(damagedCopies.at(-1)!, 'utf8'), damaged)
    store.value.push(1)
    store.save()
    await store.flush()
    assert.equal(readFileSync(file, 'utf8'), '[1]')
  })
}

test('what a killed program had begun to write goes, and nothing else', () => {
  const file = inFolder('numbers.json')
  const kept = ['filters.txt.20261227', 'numbers.json', 'numbers.json.old']
  const unfinished = ['numbers.json.3735928559', 'passwords.3735928559']
  for (const name of [...kept, ...unfinished]) writeFileSync(join(dirname(file), name), '[]')
  removeUnfinishedFiles(dirname(file))
  assert.deepEqual(readdirSync(dirname(file)), kept)
})
