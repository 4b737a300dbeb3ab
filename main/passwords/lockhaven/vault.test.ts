import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { SiteClient } from '../../../platform/pages/siteClient.ts'
import {
  ACCOUNT,
  type LockhavenServer,
  openLockhavenServer,
} from '../../../test/passwords/lockhavenServer.ts'
import type { PinLock } from './pinFile.ts'
import { openVault } from './vault.ts'

const MINUTE = 60_000
let server: LockhavenServer

before(async () => {
  server = await openLockhavenServer()
  await server.add({ type: 'login', url: 'example.com', username: 'ada', password: 'secret' })
})
after(() => server.close())

function newClient(): SiteClient {
  let cookie = ''
  return async (path, request) => {
    const answer = await fetch(server.address + path, {
      ...request,
      headers: { ...request?.headers, cookie },
    })
    cookie = answer.headers.get('set-cookie') ?? cookie
    return { status: answer.status, text: await answer.text() }
  }
}

async function signedIn() {
  const disk = { lock: undefined as PinLock | undefined, isFull: false }
  const vault = await openVault({
    base: server.address,
    file: {
      read: async () => disk.lock,
      async write(lock) {
        if (disk.isFull) throw new Error('ENOSPC')
        disk.lock = lock
      },
    },
    withServer: work => work(newClient()),
    onState() {},
  })
  await vault.unlock(ACCOUNT.email, ACCOUNT.password, async () => ACCOUNT.code)
  return { vault, disk }
}

test('PINs that come together are counted one by one: the sixth is too late, though it is right', async () => {
  const { vault, disk } = await signedIn()
  await vault.setPin('1234')
  await vault.lockSoft()
  const answers = await Promise.all(['1', '2', '3', '4', '5', '1234'].map(vault.unlockPin))
  assert.deepEqual(answers.at(-1), { ok: false, needMaster: true })
  assert.equal(disk.lock, undefined)
  assert.equal(vault.suggestions('example.com'), undefined)
})

test('a PIN that could not be written is not set', async t => {
  t.mock.method(console, 'warn', () => {})
  const { vault, disk } = await signedIn()
  disk.isFull = true
  assert.deepEqual(await vault.setPin('1234'), { ok: false, error: 'The PIN could not be saved.' })
  assert.equal(vault.state().pinSet, false)
})

test('only the exact host matches, and fifteen minutes after the last request the vault locks', async t => {
  const { vault } = await signedIn()
  await vault.setPin('1234')
  t.mock.timers.enable({ apis: ['setTimeout'] })
  for (const [host, count] of Object.entries({ 'www.example.com': 1, 'login.example.com': 0, com: 0 })) {
    assert.equal(vault.suggestions(host)?.length, count, host)
    t.mock.timers.tick(14 * MINUTE)
    await new Promise(setImmediate)
  }
  t.mock.timers.tick(MINUTE)
  await new Promise(setImmediate)
  assert.deepEqual(vault.state(), { unlocked: false, pinSet: true, base: server.address, count: 0 })
})

test('a sign-in that is cancelled, or overtaken by a sign-out, opens nothing and leaves no session', async () => {
  const { vault } = await signedIn()
  server.rules.needsCode = true
  assert.equal(await vault.unlock(ACCOUNT.email, ACCOUNT.password, async () => undefined), false)
  const signOutFirst = () => vault.lock().then(() => ACCOUNT.code)
  await assert.rejects(vault.unlock(ACCOUNT.email, ACCOUNT.password, signOutFirst), /Sign-in expired/)
  assert.equal(vault.state().unlocked, false)
  assert.equal(server.sessions.size, 0)
})
