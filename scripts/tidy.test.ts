import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { test } from 'node:test'
import { keepTrying, nextEvent } from '../test/support/wait.ts'

const SCRIPT = `
  import { spawn } from 'node:child_process'
  import { tidyUpAtExit } from './scripts/tidy.mjs'
  tidyUpAtExit()
  const helper = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' })
  console.log(JSON.stringify({ pid: helper.pid, folder: process.env.TMPDIR }))
  setInterval(() => {}, 1000)
`

const isRunning = (pid: number) =>
  existsSync(`/proc/${pid}/stat`) && !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))

test('a script that is ended takes its detached processes and its files with it', {
  skip: process.platform !== 'linux',
}, async () => {
  const script = spawn(process.execPath, ['--input-type=module', '--eval', SCRIPT], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [output] = await nextEvent(script.stdout, 'data')
  const { pid, folder } = JSON.parse(String(output))
  assert.ok(isRunning(pid) && existsSync(folder))

  script.kill('SIGTERM')
  const [code] = await nextEvent(script, 'exit')
  assert.equal(code, 143)
  await keepTrying('the detached process has ended', () => !isRunning(pid))
  assert.ok(!existsSync(folder))
})
