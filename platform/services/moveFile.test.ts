import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { moveFile } from './moveFile.ts'

const OTHER_DISK = '/dev/shm'
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(tmpdir()).dev

test('on another disk the older file stays until the whole new one is there', {
  skip: !hasOtherDisk,
}, async t => {
  const folder = mkdtempSync(join(OTHER_DISK, 'corvella-move-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const from = join(mkdtempSync(join(tmpdir(), 'corvella-move-')), 'file')
  const to = join(folder, 'file')
  writeFileSync(from, 'new')
  writeFileSync(to, 'older')

  await assert.rejects(moveFile(from, to, { signal: AbortSignal.abort() }))
  assert.deepEqual([readdirSync(folder), readFileSync(to, 'utf8')], [['file'], 'older'])
  await moveFile(from, to)
  assert.deepEqual(
    [readdirSync(folder), readFileSync(to, 'utf8'), existsSync(from)],
    [['file'], 'new', false],
  )
})
