import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openStateFile } from './state.ts'

function profile(t: TestContext): { folder: string; file: string } {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-state-'))
  t.after(() => rmSync(folder, { recursive: true }))
  t.mock.method(console, 'warn', () => {})
  return { folder, file: join(folder, 'extensions.json') }
}

test('what is no record is dropped, and what is unknown is carried along', t => {
  const { folder, file } = profile(t)
  const good = { id: 'a', path: '/a', later: 1 }
  writeFileSync(
    file,
    `\uFEFF${JSON.stringify({ extensions: [good, { id: 'b' }, 3], developerMode: 'true', more: 2 })}`,
  )
  openStateFile(folder).save()
  const expected = {
    extensions: [good],
    developerMode: false,
    more: 2,
    extensionNetworking: false,
    pendingDeletes: [],
  }
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), expected)
})

test('a damaged file is copied aside before it is replaced', t => {
  const { folder, file } = profile(t)
  writeFileSync(file, '{"extensions": [')
  openStateFile(folder).save()
  const copies = readdirSync(folder).filter(name => name.startsWith('extensions.json.corrupt-'))
  assert.deepEqual(
    copies.map(name => readFileSync(join(folder, name), 'utf8')),
    ['{"extensions": ['],
  )
})

test('a file that could be neither read nor copied is not lost to the next save', t => {
  const { folder, file } = profile(t)
  mkdirSync(file)
  const opened = openStateFile(folder)
  // What kept it from being read has passed.
  rmSync(file, { recursive: true })
  writeFileSync(file, 'the list')
  opened.save()
  assert.ok(readdirSync(folder).some(name => readFileSync(join(folder, name), 'utf8') === 'the list'))
})
