import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { readIfThere } from '../../util/foreignFiles.ts'
import { addAllowRule, claudeSettingsPath } from './claudeFiles.ts'
import { readConnectionTest, readLiveTry } from './reports.ts'
import { openTerminal, quotePath, terminalCommand } from './terminal.ts'

const newFolder = () => mkdtempSync(join(tmpdir(), 'corvella-setup-'))
const written = (value: object) => `${JSON.stringify(value, undefined, 2)}\n`

test('a rule is added to what is there, with a backup; a file that is not understood is not touched', () => {
  const alone = written({ permissions: { allow: ['rule'] } })
  const cases: [before: string | undefined, after: string | RegExp, hasBackup: boolean][] = [
    [undefined, alone, false],
    [' ', alone, true],
    [
      '{"permissions":{"deny":["x"],"allow":["y"]},"z":1}',
      written({ permissions: { deny: ['x'], allow: ['y', 'rule'] }, z: 1 }),
      true,
    ],
    ['{"permissions":{"allow":["rule"]}}', '{"permissions":{"allow":["rule"]}}', false],
    ['{ /* mine */ }', /has comments or a typo/, false],
    ['[]', /is not a JSON object/, false],
  ]
  for (const [before, after, hasBackup] of cases) {
    process.env.CLAUDE_CONFIG_DIR = join(newFolder(), before === undefined ? 'new' : '')
    const file = claudeSettingsPath()
    if (before !== undefined) writeFileSync(file, before)
    const outcome = addAllowRule('rule')
    if (after instanceof RegExp) assert.match(outcome.ok ? '' : outcome.error, after)
    assert.equal(readIfThere(file), after instanceof RegExp ? before : after)
    assert.equal(readIfThere(`${file}.bak-corvella`), hasBackup ? before : undefined)
  }
})

test('the connection test and the live try never take a failure for a success', () => {
  const get = (out: string, failure?: string) =>
    Object.values(readConnectionTest({ out, errOut: '', failure }))
  assert.deepEqual(get('corvella:\n  Status: ✔ Connected 🎉\r\n'), [true, '✔ Connected'])
  for (const status of ['Not connected', 'Failed: was connected', 'Disconnected'])
    assert.deepEqual(get(`corvella:\nStatus: ${status}`), [false, status])
  assert.deepEqual(get('No MCP server named "corvella"', '1'), [
    false,
    'Claude Code has no "corvella" connection yet.',
  ])
  assert.deepEqual(get('corvella', 'ETIMEDOUT'), [false, 'Claude Code could not check the connection.'])

  const live = (out: string, errOut: string, failure?: string) =>
    Object.values(readLiveTry({ out, errOut, failure }))
  assert.deepEqual(live('Not logged in\n', '', '1'), [false, 'Not logged in'])
  assert.deepEqual(live('\n\n', 'a\nb\nc\n'), [false, 'b c'])
  assert.deepEqual(live('', '', 'ETIMEDOUT'), [false, 'Claude Code did not answer in time.'])
  assert.deepEqual(live('x'.repeat(601), 'a warning'), [true, 'x'.repeat(600)])
})

test("a program's path reaches each system's terminal as it is", () => {
  const path = `/it's "$(here)" \\ & more`
  assert.equal(
    execFileSync('sh', ['-c', `printf %s ${quotePath(path, 'linux')}`], { encoding: 'utf8' }),
    path,
  )
  const encoded = terminalCommand("Ada's", quotePath("C:\\it's", 'win32'), 'win32')!.at(-1)!
  assert.equal(
    Buffer.from(encoded, 'base64').toString('utf16le'),
    "$Host.UI.RawUI.WindowTitle = 'Ada''s'; & 'C:\\it''s'",
  )
  assert.equal(
    terminalCommand('', 'a "b" \\', 'darwin')![2],
    'tell application "Terminal" to do script "cd ~ && a \\"b\\" \\\\"',
  )
})

test('without a terminal the user is told what to run', { skip: process.platform !== 'linux' }, async () => {
  const folder = newFolder()
  process.env.PATH = folder
  const refusal = (reason: string) => ({
    ok: false,
    error: `${reason} Open a terminal yourself and run: claude`,
  })
  assert.deepEqual(await openTerminal('', 'claude'), refusal('No terminal app was found.'))
  writeFileSync(join(folder, 'x-terminal-emulator'), '#!/bin/sh\nexit 1', { mode: 0o755 })
  assert.deepEqual(await openTerminal('', 'claude'), refusal('The terminal app failed.'))
})
