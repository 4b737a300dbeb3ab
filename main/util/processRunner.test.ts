import assert from 'node:assert/strict'
import { once } from 'node:events'
import { realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { test } from 'node:test'
import {
  compareVersions,
  ProcessSpawner,
  runProcess,
  startProcess,
  stopAllProcesses,
} from './processRunner.ts'

const script = (source: string, timeout?: number) =>
  new ProcessSpawner(process.execPath, ['-e', source], { GREETING: 'hello' }, timeout)

test('a tool gets its environment and its input, and a failure carries its own words', async () => {
  assert.equal(await script('process.stdout.write(process.env.GREETING)').execute(), 'hello')
  assert.equal(await script('process.stdin.pipe(process.stdout)').executeInLine('a\nb\n\n'), 'a\nb\n')
  await assert.rejects(
    script('console.log("half"); console.error("Password?"); process.exitCode = 3').execute(),
    { error: 'Password?\n', data: 'half\n', message: /Password\?\n, 3$/ },
  )
  await assert.rejects(new ProcessSpawner('no-such-tool').execute(), /ENOENT/)
})

test('tools in line follow each other, and one that hangs is ended', async () => {
  const finished: string[] = []
  const run = (name: string, source: string, timeout?: number) =>
    script(source, timeout)
      .executeInLine()
      .then(
        output => finished.push(`${name}: ${output}`),
        error => finished.push(`${name}: ${/ETIMEDOUT/.exec(error.message)?.[0]}`),
      )
  await Promise.all([
    run('slow', 'setTimeout(() => console.log(1), 300)'),
    run('hanging', 'setInterval(() => {}, 1000)', 500),
    run('quick', 'console.log(3)'),
  ])
  assert.deepEqual(finished, ['slow: 1', 'hanging: ETIMEDOUT', 'quick: 3'])
})

test('a tool that hangs beside the line is ended too', { timeout: 30_000 }, async () => {
  await assert.rejects(script('setInterval(() => {}, 1000)', 200).execute(), { reason: 'ETIMEDOUT' })
})

test('a run tells both streams and how it ended', async () => {
  const run = (source: string, options = {}) => runProcess(process.execPath, ['-e', source], options)
  const cwd = realpathSync(tmpdir())
  assert.deepEqual(await run('console.log(process.cwd()); console.error("é")', { cwd }), {
    out: `${cwd}\n`,
    errOut: 'é\n',
  })
  assert.deepEqual(await run('console.log("abcdef"); setInterval(() => {}, 1000)', { maxOutput: 4 }), {
    failure: 'ENOBUFS',
    out: 'abcd',
    errOut: '',
  })
  const stopper = new AbortController()
  const stopped = run('setInterval(() => {}, 1000)', { signal: stopper.signal })
  stopper.abort()
  assert.equal((await stopped).failure, 'ABORT_ERR')
  assert.equal((await runProcess('tool', ['secret\0'])).failure, 'ERR_INVALID_ARG_VALUE')
})

test('a tool that will not end is ended at the quit', async () => {
  const stubborn = 'process.on("SIGTERM", () => {}); console.log(); setInterval(() => {}, 1000)'
  const child = startProcess(process.execPath, ['-e', stubborn])
  await once(child.stdout, 'data')
  await stopAllProcesses()
  assert.equal(child.signalCode, 'SIGKILL')
})

test('a tool is found by its name', async () => {
  assert.equal(await new ProcessSpawner('node').checkCommandExists(), true)
  assert.equal(await new ProcessSpawner('no-such-tool; echo found').checkCommandExists(), false)
})

test('versions are compared as numbers', () => {
  const cases: [first: string, second: string, newer: number][] = [
    ['1.9.0', '1.10.0', 1],
    ['1.10.0', '1.9.0', -1],
    ['2.2.0', '2.2.0', 0],
    ['2.2.0', '2.30.3', 1],
    ['1.2.0', '1.2.x', 0],
  ]
  for (const [first, second, newer] of cases) assert.equal(compareVersions(first, second), newer, first)
})
