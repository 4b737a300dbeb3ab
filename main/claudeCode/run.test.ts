import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Profile } from '../startup/profile.ts'
import { runProfile } from '../util/program.ts'
import type { ClaudeEvent } from './output.ts'
import { type ClaudeRun, StartFailure, startClaudeRun } from './run.ts'

const TOKEN = 'a1b2c3d4e5f6'
const folder = mkdtempSync(join(tmpdir(), 'corvella-run-'))
runProfile({ dir: folder } as Profile)

let lastScript = 0

/** Runs a script in Claude Code's place, for what the real one can't be made to do. */
function start(source: string, more: Partial<ClaudeRun> = {}) {
  const program = join(folder, `script${++lastScript}.js`)
  writeFileSync(program, `const say = line => console.log(JSON.stringify(line)); ${source}`)
  const events: ClaudeEvent[] = []
  const ended = startClaudeRun({
    program,
    server: { name: 'corvella', url: '', token: TOKEN },
    configName: `config${lastScript}.json`,
    prompt: '',
    sessionId: '1',
    isFirst: true,
    input: 'go',
    signal: new AbortController().signal,
    emit: event => events.push(event),
    ...more,
  })
  return ended.then(end => ({ ...end, events, error: events.find(event => event.kind === 'error') }))
}

const result = (fields: object) => `say(${JSON.stringify({ type: 'result', num_turns: 1, ...fields })})`
const failed = (fields: object) => result({ is_error: true, ...fields })

test('every way of ending has its sentence, and says whether the conversation can go on', async () => {
  const cases: [source: string, message: RegExp, detail: string, canResume: boolean][] = [
    [
      failed({ subtype: 'success', result: 'API Error: 401', num_turns: 0 }),
      /not signed in/,
      'success\nAPI Error: 401',
      false,
    ],
    [failed({ subtype: 'error_max_turns' }), /used up its steps/, 'error_max_turns', true],
    [failed({ subtype: 'broken' }), /could not finish/, 'broken\nexit code 0', true],
    [
      'process.stdout.write("Please run /login"); process.exitCode = 1',
      /not signed in/,
      'exit code 1\nPlease run /login',
      false,
    ],
    [
      `console.error("Bearer ${TOKEN}"); process.exitCode = 2`,
      /stopped unexpectedly/,
      'exit code 2\nBearer [key]',
      false,
    ],
    ['process.kill(process.pid, "SIGKILL")', /stopped unexpectedly/, 'signal SIGKILL', false],
    [
      'say(null); say({ type: "assistant" }); console.log("{garbage")',
      /ended without an answer/,
      'exit code 0\n{garbage',
      false,
    ],
    [result({}), /finished without writing/, 'exit code 0', true],
  ]
  for (const [source, message, detail, canResume] of cases) {
    const end = await start(source)
    assert.match(end.error?.message ?? '', message, source)
    assert.deepEqual([end.error?.detail, end.canResume], [detail, canResume], source)
  }
})

test('a program that cannot be started is reported, and leaves no credential behind', async () => {
  const { error } = await start('', { program: join(folder, 'missing') })
  assert.deepEqual([error?.message, error?.fix], ['Could not start Claude Code.', 'claude-setup'])
  assert.match(error?.detail ?? '', /^ENOENT: .*\n.*missing$/)
  assert.throws(() => start('', { program: join(process.execPath, 'claude') }), StartFailure)
  assert.deepEqual(
    readdirSync(folder).filter(name => name.startsWith('config')),
    [],
  )
})

test('five minutes of silence end a run', async context => {
  context.mock.timers.enable({ apis: ['setTimeout'] })
  const ended = start('setInterval(() => {}, 1000)')
  context.mock.timers.tick(5 * 60_000)
  assert.match((await ended).error?.message ?? '', /stopped responding/)
})
