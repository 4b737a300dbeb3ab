import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { openList } from './savedList.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-list-'))
after(() => rmSync(folder, { recursive: true }))

const open = (name: string) =>
  openList<{ id: string; runs?: number }>(join(folder, `${name}.json`), () => true)

test('a file that is no list of records is kept aside before the next change', async () => {
  for (const [name, text] of Object.entries({ object: '{"id":"a"}', hole: '[{"id":"a"},null]' })) {
    writeFileSync(join(folder, `${name}.json`), text)
    await open(name).change(all => [...all, { id: 'b' }])
    assert.equal(readFileSync(join(folder, `${name}.json`), 'utf8'), '[\n  {\n    "id": "b"\n  }\n]')
    const copy = readdirSync(folder).find(each => each.startsWith(`${name}-damaged`))
    assert.equal(readFileSync(join(folder, copy!), 'utf8'), text)
  }
})

test('changes that cannot be written fail and are taken back; a result stays', async context => {
  context.mock.method(console, 'error', () => {})
  const list = open('blocked')
  await list.change(() => [{ id: 'a' }])
  rmSync(join(folder, 'blocked.json'))
  mkdirSync(join(folder, 'blocked.json'))
  const refused = (id: string) =>
    assert.rejects(
      list.change(all => [...all, { id }]),
      /could not be saved/,
    )
  await Promise.all([refused('b'), list.note('a', { runs: 1 }), refused('c')])
  assert.deepEqual(list.all(), [{ id: 'a', runs: 1 }])
})
