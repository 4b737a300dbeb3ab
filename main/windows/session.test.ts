import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep, setImmediate as turn } from 'node:timers/promises'
import { build } from 'esbuild'
import type { SavedTask } from '../../messages/tabState.ts'
import { becomes, nextEvent } from '../../test/support/wait.ts'
import type { Profile } from '../startup/profile.ts'
import { runProfile } from '../util/program.ts'
import { parseSession, session } from './session.ts'

const KILLS = 50
const AT_A_TIME = 10

const base = mkdtempSync(join(tmpdir(), 'corvella-session-'))
after(() => rmSync(base, { recursive: true }))

/** Kills a program that saves without a pause, and gives what the next start finds. */
async function killWhileSaving(writer: string): Promise<ReturnType<typeof parseSession>> {
  const folder = mkdtempSync(join(base, 'profile-'))
  const program = fork(writer, [folder], { execArgv: [] })
  await nextEvent(program, 'message')
  await sleep(Math.random() * 50)
  program.kill('SIGKILL')
  await nextEvent(program, 'exit')
  return parseSession(readFileSync(join(folder, 'sessionRestore.json'), 'utf8'))
}

test('a program killed at any moment leaves a complete session', async () => {
  // Compiled once, it starts ten times as fast.
  const writer = join(base, 'writer.cjs')
  const entryPoints = ['test/support/sessionWriter.ts']
  await build({ entryPoints, outfile: writer, bundle: true, platform: 'node', logLevel: 'error' })
  for (let killed = 0; killed < KILLS; killed += AT_A_TIME) {
    for (const read of await Promise.all(Array.from({ length: AT_A_TIME }, () => killWhileSaving(writer)))) {
      const tabs = 'session' in read ? read.session?.tasks[0]?.tabs : undefined
      assert.equal(tabs?.length, 2000)
      assert.equal(new Set(tabs.map(tab => tab.url)).size, 1)
    }
  }
})

test('what could not be saved is as soon as it can be, though nothing changes any more', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const dir = mkdtempSync(join(base, 'profile-'))
  runProfile({ dir } as Profile)
  const file = join(dir, 'sessionRestore.json')
  // No file can take the place of a folder.
  mkdirSync(file)
  await new Promise<void>(resolve => {
    session.changed(() => [
      { isLoaded: true, ask: async () => ({ tasks: [], forgottenTasks: [] }), send: () => resolve() },
    ])
    t.mock.timers.tick(1000)
  })
  rmSync(file, { recursive: true })
  await turn()
  t.mock.timers.tick(5000)
  t.mock.timers.reset()
  await becomes(() => existsSync(file), true)
})

test('changes that never pause are saved every second all the same', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const window = { isLoaded: true, ask: t.mock.fn(async () => undefined), send() {} }
  for (let time = 0; time < 3000; time += 100) {
    session.changed(() => [window])
    t.mock.timers.tick(100)
    await turn()
  }
  assert.equal(window.ask.mock.callCount(), 3)
})

test('a task that the next start forgets is whole for whoever goes on without one', async () => {
  const dir = mkdtempSync(join(base, 'profile-'))
  runProfile({ dir } as Profile)
  const savedTabs = () => {
    const read = parseSession(readFileSync(join(dir, 'sessionRestore.json'), 'utf8'))
    return 'session' in read && read.session?.tasks.map(({ tabs }) => tabs.length)
  }
  const tasks = ['1', '2'].map(id => ({ ...task, id })) as unknown as SavedTask[]
  const window = { isLoaded: true, ask: async () => ({ tasks, forgottenTasks: ['2'] }), send() {} }
  await session.saveFrom(window)
  assert.deepEqual(savedTabs(), [1, 0])
  assert.deepEqual(session.latest?.tasks, tasks)

  session.forgetNothing()
  await session.saveFrom(window)
  assert.deepEqual(savedTabs(), [1, 1])
})

const task = { id: '1', name: null, tabs: [{ url: '' }], tabHistory: { depth: 10, stack: [] } }
const cases: [name: string, text: string, expected: 'session' | 'nothing' | 'damaged'][] = [
  ['this version', JSON.stringify({ version: 2, state: { tasks: [task] } }), 'session'],
  ['no version', JSON.stringify({ state: { tasks: [task] } }), 'session'],
  ['an empty file', '', 'nothing'],
  ['a newer version', JSON.stringify({ version: 3, tabs: [] }), 'nothing'],
  ['no tasks', JSON.stringify({ version: 2, state: {} }), 'damaged'],
  ['a task without tabs', JSON.stringify({ version: 2, state: { tasks: [{}] } }), 'damaged'],
  ['something else', '[]', 'damaged'],
]

for (const [name, text, expected] of cases) {
  test(`a session file with ${name} gives ${expected}`, () => {
    assert.equal(Object.keys(parseSession(text))[0] ?? 'nothing', expected)
  })
}
