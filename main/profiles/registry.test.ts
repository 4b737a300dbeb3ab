import assert from 'node:assert/strict'
import { execFile, spawnSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { promisify } from 'node:util'
import { entryOf } from './entries.ts'
import { openRegistry } from './registry.ts'

function setUp() {
  const base = mkdtempSync(join(tmpdir(), 'registry-'))
  const registry = openRegistry(base, () => {})
  const add = (id: string) => registry.mutate(({ profiles }) => profiles.push(entryOf(id)))
  const ids = async () => (await registry.readRegistry()).reg.profiles.map(({ id }) => id)
  return { base, file: join(base, 'profiles.json'), registry, add, ids }
}

function leaveLock(base: string, pid: number): string {
  const owner = join(base, 'profiles.json.lock', `${pid}-00000000`)
  mkdirSync(join(owner, '..'))
  writeFileSync(owner, '')
  return owner
}

test('changes of several processes at once all stay, also when they meet the lock of a dead one', async () => {
  const { base, ids } = setUp()
  leaveLock(base, spawnSync(process.execPath, ['-e', '']).pid)
  const script = `
    const { openRegistry } = await import('./main/profiles/registry.ts')
    const [base, name] = process.argv.slice(1)
    const registry = openRegistry(base, () => {})
    const add = (_, number) => registry.mutate(({ profiles }) => profiles.push({ id: name + number }))
    await Promise.all(Array.from({ length: 25 }, add))`
  const run = (name: string) =>
    promisify(execFile)(process.execPath, [
      '--import',
      'tsx',
      '--input-type=module',
      '-e',
      script,
      base,
      name,
    ])
  await Promise.all(['a', 'b', 'c'].map(run))
  assert.equal((await ids()).length, 76)
  assert.deepEqual(readdirSync(base), ['profiles.json'])
})

test('an old lock is taken over, though its process id is in use again, and what was half written goes', async () => {
  const { base, file, add, ids } = setUp()
  utimesSync(leaveLock(base, process.ppid), 0, 0)
  const halfWritten = `${file}.${process.ppid}-0a1b2c3d.tmp`
  writeFileSync(halfWritten, '{')
  await add('work')
  assert.equal(existsSync(halfWritten), false)
  assert.deepEqual(await ids(), ['default', 'work'])
})

test('a damaged file is never written over, and each damage is copied once', async () => {
  const { base, file, registry, add, ids } = setUp()
  await add('work')
  const copies = () =>
    readdirSync(base)
      .filter(name => name.startsWith('profiles.json.bad-'))
      .map(name => readFileSync(join(base, name), 'utf8'))
  await ids()

  writeFileSync(file, '{"profiles": [')
  await Promise.all(
    [ids(), ids(), add('lost')].map(call => assert.rejects(call, /profiles.json is unreadable/)),
  )
  assert.equal(readFileSync(file, 'utf8'), '{"profiles": [')
  assert.deepEqual(copies(), ['{"profiles": ['])
  assert.equal(registry.lastGoodRegistry?.profiles.length, 2)

  writeFileSync(file, 'other')
  await assert.rejects(ids())
  assert.equal(copies().length, 2)
})

test('a file that cannot be read counts as busy, not as missing', async () => {
  const { file, add } = setUp()
  mkdirSync(file)
  await assert.rejects(add('work'), { message: 'profiles.json is busy (EISDIR)' })
})
