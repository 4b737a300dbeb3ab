import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { nextEvent } from '../../test/support/wait.ts'
import { addressesFrom } from './commandLine.ts'
import { debuggingPort } from './environment.ts'
import { chooseProfile, sweepGuestFolders } from './profile.ts'
import { type Launch, takeSingleInstanceLock } from './singleInstance.ts'

const temporary = () => mkdtempSync(join(tmpdir(), 'corvella-start-'))

test('the command line opens addresses, typed texts and local pages, and skips switches', () => {
  const folder = temporary()
  for (const name of ['a #1.html', '50%.htm', 'b.HTML']) writeFileSync(join(folder, name), '')
  const cases: [args: string[], opened: string[]][] = [
    [['https://example.com/?a=b'], ['https://example.com/?a=b']],
    [['--proxy-server=http://user:pw@host', '--guest'], []],
    [['-s', 'two words'], ['two words']],
    [['-s', '--version is a switch'], ['--version is a switch']],
    [['a #1.html'], [`file://${folder}/a%20%231.html`]],
    [['50%.htm'], [`file://${folder}/50%25.htm`]],
    [['b.HTML', 'missing.html', ''], []],
  ]
  for (const [args, opened] of cases) assert.deepEqual(addressesFrom(args, folder), opened, args.join(' '))
})

test('only a well-formed profile name chooses a profile', () => {
  const base = temporary()
  const cases = { Work: 'work', 'a-1': 'a-1', guest: 'default', a_b: 'default', ['a'.repeat(41)]: 'default' }
  for (const [name, id] of Object.entries(cases)) {
    const profile = chooseProfile([`--profile=${name}`], base)
    assert.equal(profile.id, id)
    assert.equal(profile.dir, id === 'default' ? base : join(base, 'Profiles', id))
  }
})

test('a guest has a folder for its user alone, and only dead guests are swept away', () => {
  const own = chooseProfile(['--guest', '--profile=work'], temporary())
  assert.equal(own.isGuest, true)
  assert.equal(statSync(own.dir).mode & 0o777, 0o700)
  assert.equal(readFileSync(join(own.dir, 'corvella-guest.pid'), 'utf8'), String(process.pid))

  const left = (digits: string, pid?: string) => {
    const folder = join(tmpdir(), `corvella-guest-${digits}`)
    mkdirSync(folder, { recursive: true })
    if (pid) writeFileSync(join(folder, 'corvella-guest.pid'), pid)
    return folder
  }
  const dead = left('0000dead', '999999999')
  const nameless = left('0000beef')
  const alive = left('0000face', String(process.ppid))
  const link = join(tmpdir(), 'corvella-guest-0000cafe')
  if (!existsSync(link)) symlinkSync(temporary(), link)
  sweepGuestFolders(own.dir)
  assert.deepEqual([dead, nameless, alive, link, own.dir].map(existsSync), [false, false, true, true, true])
})

test('only who asks for a DevTools port gets one', () => {
  const choice = { environment: undefined, setting: 9222, isDefaultProfile: true, args: [] }
  const cases: [Partial<Parameters<typeof debuggingPort>[0]>, number | undefined][] = [
    [{}, 9222],
    [{ isDefaultProfile: false }, undefined],
    [{ environment: '9333', isDefaultProfile: false }, 9333],
    [{ environment: 'off' }, undefined],
    [{ environment: '0' }, undefined],
    [{ args: ['--remote-debugging-port=0'] }, 0],
    [{ args: ['--remote-debugging-port'] }, undefined],
  ]
  for (const [own, port] of cases) {
    assert.equal(debuggingPort({ ...choice, ...own }), port, JSON.stringify(own))
  }
})

test('a start needs no temporary folder to look for left-over guests in', t => {
  const before = tmpdir()
  t.after(() => {
    process.env.TMPDIR = before
  })
  process.env.TMPDIR = join(temporary(), 'missing')
  sweepGuestFolders('')
})

test('a second start hands its command line over', async () => {
  const folder = temporary()
  const launches: Launch[] = []
  const first = { args: ['one'], folder: '/a' }
  assert.equal(await takeSingleInstanceLock(folder, first, launch => launches.push(launch)), true)
  const second = { args: ['https://example.com'], folder: '/b' }
  assert.equal(
    await takeSingleInstanceLock(folder, second, () => assert.fail('must not get the lock')),
    false,
  )
  assert.deepEqual(launches, [second])
})

test('the lock of a killed program is free', async () => {
  const folder = temporary()
  const module = new URL('./singleInstance.ts', import.meta.url).href
  const script = `
    const { takeSingleInstanceLock } = await import('${module}')
    await takeSingleInstanceLock('${folder}', { args: [], folder: '/' }, () => {})
    process.stdout.write('taken')
    setInterval(() => {}, 1000)`
  const other = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script])
  await nextEvent(other.stdout, 'data')
  other.kill('SIGKILL')
  await nextEvent(other, 'exit')
  assert.equal(await takeSingleInstanceLock(folder, { args: [], folder: '/' }, () => {}), true)
})
