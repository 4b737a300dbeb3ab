import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

const REPORT = `
  import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
  import { homedir } from 'node:os'
  console.log(JSON.stringify({
    variables: process.env,
    home: readdirSync(homedir()),
    network: readlinkSync('/proc/self/ns/net'),
    routes: readFileSync('/proc/net/route', 'utf8').trim().split('\\n').slice(1),
  }))`

const RUNNER = `
  import { execFileSync } from 'node:child_process'
  import { closedNetwork, testEnvironment } from './scripts/isolation.mjs'
  const [command, ...args] = [...closedNetwork(), process.execPath, '--input-type=module', '--eval', process.argv[1]]
  execFileSync(command, args, { env: testEnvironment(), stdio: 'inherit' })`

const run = (args: string[], env = process.env) =>
  execFileSync(process.execPath, ['--input-type=module', '--eval', ...args], {
    env,
    encoding: 'utf8',
    timeout: 60_000,
  })

const allowsNamespaces = spawnSync('unshare', ['--map-root-user', '--net', '--mount', 'true']).status === 0

test('a test sees nothing of the person who runs it', { skip: process.platform !== 'linux' }, () => {
  const home = mkdtempSync(join(tmpdir(), 'personal-'))
  writeFileSync(join(home, '.netrc'), '')
  const names = [
    'ANTHROPIC_API_KEY',
    'CLAUDECODE',
    'https_proxy',
    'XDG_CONFIG_HOME',
    'DBUS_SESSION_BUS_ADDRESS',
  ]
  const personal = Object.fromEntries(names.map(name => [name, 'personal']))
  const seen = JSON.parse(
    run([RUNNER, REPORT], { ...personal, HOME: home, PATH: `${home}/bin:${process.env.PATH}` }),
  )
  assert.doesNotMatch(JSON.stringify(seen.variables), /personal/)
  assert.deepEqual(seen.home, [])
})

test('a test has a network of its own, with no way out', { skip: !allowsNamespaces }, () => {
  const seen = JSON.parse(run([RUNNER, REPORT]))
  assert.notEqual(seen.network, JSON.parse(run([REPORT])).network)
  assert.deepEqual(seen.routes, [])
})
