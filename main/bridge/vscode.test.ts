import assert from 'node:assert/strict'
import { lstatSync, mkdtempSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { addToVSCode } from './vscode.ts'

const ENTRY = { url: 'new' }
const newFolder = () => mkdtempSync(join(tmpdir(), 'corvella-vscode-'))

test("the entry joins the user's own, and a file that would lose something stays as it is", () => {
  const cases: [before: string, after: object | undefined][] = [
    [' \n', { servers: { corvella: ENTRY } }],
    [
      '{"inputs":[1],"servers":{"corvella":{"url":"old"},"other":{}}}',
      { inputs: [1], servers: { corvella: ENTRY, other: {} } },
    ],
    ['{ // mine\n}', undefined],
    ['[1]', undefined],
    ['{"servers":[1]}', undefined],
  ]
  for (const [before, after] of cases) {
    const folder = newFolder()
    writeFileSync(join(folder, 'mcp.json'), before)
    assert.equal(addToVSCode(ENTRY, folder).ok, after !== undefined, before)
    assert.equal(
      readFileSync(join(folder, 'mcp.json'), 'utf8'),
      after ? JSON.stringify(after, undefined, 2) : before,
    )
  }
  assert.equal(addToVSCode(ENTRY, join(newFolder(), 'missing')).ok, false)
})

test('a linked file stays linked and keeps its mode; a new one is private', () => {
  for (const mode of [0o640, undefined]) {
    const folder = newFolder()
    const target = join(folder, 'dotfile')
    if (mode) writeFileSync(target, '{}', { mode })
    symlinkSync('dotfile', join(folder, 'mcp.json'))
    addToVSCode(ENTRY, folder)
    assert.ok(lstatSync(join(folder, 'mcp.json')).isSymbolicLink())
    assert.match(readFileSync(target, 'utf8'), /corvella/)
    assert.equal(statSync(target).mode & 0o777, mode ?? 0o600)
  }
})
