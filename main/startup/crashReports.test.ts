import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

const PROGRAM = `
  import { readdirSync } from 'node:fs'
  import { setImmediate as nextTurn } from 'node:timers/promises'
  import { keepCrashReports } from '${new URL('crashReports.ts', import.meta.url)}'
  const [, folder] = process.argv
  keepCrashReports(folder)
  process.on('uncaughtException', () => readdirSync(folder).length > 5 && process.exit(1))
  for (let line = 0; line < 5; line++) await nextTurn(console.warn('unread'))
  setImmediate(() => { throw new Error('a fault') })`

test('a fault leaves one report, without the keys of the environment, also when nobody reads the output any more', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-reports-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const args = ['--import', 'tsx', '--input-type=module', '-e', PROGRAM, folder]
  const program = spawn(process.execPath, args, { env: { ...process.env, API_KEY: 'dummy-key-zq7' } })
  program.stderr.destroy()
  const [code] = await once(program, 'exit')
  const [report = '', ...others] = readdirSync(folder).map(name => readFileSync(join(folder, name), 'utf8'))
  assert.deepEqual([code, others], [0, []])
  assert.match(report, /a fault/)
  assert.equal(report.includes('dummy-key-zq7'), false)
})
