import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { parse } from '../../ext/blocklistEngine/parse.ts'
import { keptOrPacked } from './keptLists.ts'

test('packed lists are used again until a list changes or the kept file is damaged', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-lists-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const [kept, list, custom] = ['kept', 'list', 'custom'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ]
  const packLists = () => parse(...[list, custom].filter(existsSync).map(file => readFileSync(file, 'utf8')))
  const changes: [what: string, change: () => void, isPacked: boolean][] = [
    ['first start', () => writeFileSync(list, '||ads.example^$script,domain=a.example'), true],
    ['nothing changed', () => {}, false],
    ['a list came', () => writeFileSync(custom, '||tracker.example^'), true],
    ['cut off', () => truncateSync(kept, 60), true],
    ['a list went', () => rmSync(custom), true],
    ['nothing changed again', () => {}, false],
  ]
  for (const [what, change, isPacked] of changes) {
    change()
    const pack = t.mock.fn(async () => packLists())
    assert.deepEqual(await keptOrPacked(kept, [list, custom], pack), packLists(), what)
    assert.equal(pack.mock.callCount() === 1, isPacked, what)
  }
})
