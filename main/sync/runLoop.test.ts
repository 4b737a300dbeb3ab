import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { format } from 'node:util'
import type { Collection } from '../../messages/sync.ts'
import '../../test/support/quickScrypt.ts'
import { createSimulatedClock, type SimulatedClock } from '../../test/support/simulatedClock.ts'
import { mapAdapter, openTestEngine } from '../../test/support/syncEngine.ts'
import { faults } from '../../test/support/syncFaults.ts'
import {
  createSyncServer,
  type Intervention,
  MAILBOX_PASSWORD,
  type SyncServer,
} from '../../test/support/syncServer.ts'
import { keepTrying } from '../../test/support/wait.ts'
import type { SyncEngine } from './engine.ts'
import { type Adapter, ApplyError } from './records.ts'

const MINUTE = 60_000

let folder: string
let clock: SimulatedClock
let server: SyncServer
let engine: SyncEngine

function open(): SyncEngine {
  const items = () => mapAdapter(new Map([['a', 1]]))
  const adapters = { settings: items(), bookmarks: items(), history: items(), tabs: items() }
  return openTestEngine({ folder, clock, server, adapters })
}

/** The collections that runs have asked for, a run after the other. */
const pulled = () =>
  server.requests
    .filter(({ method, url }) => method === 'GET' && url.pathname.includes('/collections/'))
    .map(({ url }) => url.pathname.split('/').at(-2) as Collection)
const runs = () => pulled().filter(name => name === 'settings').length

const until = (condition: () => boolean | Promise<boolean>): Promise<true> =>
  keepTrying(String(condition), async () => (await condition()) || undefined)
const isQuiet = () => until(async () => !(await engine.status()).syncing)
const syncNow = () => engine.request('sync:syncNow', undefined)

/** Lets the time of the next try come, and gives how long that took, in ms. */
async function nextTry(): Promise<number> {
  const { nextRetryAt } = await engine.status()
  const wait = nextRetryAt! - clock.now()
  const before = runs()
  clock.pass(wait)
  await until(() => runs() > before)
  await isQuiet()
  return wait
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'corvella-runs-'))
  clock = createSimulatedClock()
  server = createSyncServer(clock)
  engine = open()
  await engine.request('sync:signIn', { email: 'ada@example.com', password: MAILBOX_PASSWORD })
  await engine.request('sync:setupPassphrase', { passphrase: 'correct horse' })
  await until(async () => (await engine.status()).lastSync !== null)
  server.requests.length = 0
})
afterEach(async () => {
  await engine.stop()
  rmSync(folder, { recursive: true })
})

test('a server in trouble is asked less and less often', async () => {
  server.intervene = faults.status(500)
  const answer = await syncNow()
  assert.equal(!answer.ok && answer.error, 'The sync server had a problem (HTTP 500).')
  const waits = []
  for (let number = 0; number < 7; number++) waits.push((await nextTry()) / MINUTE)
  assert.deepEqual(waits, [1, 2, 4, 8, 16, 30, 30])

  // Neither a change nor the user's return shortens the wait, but the user may.
  const before = server.requests.length
  engine.notify('settings')
  engine.focused()
  clock.pass(MINUTE)
  await isQuiet()
  assert.equal(server.requests.length, before)
  server.intervene = undefined
  assert.equal((await syncNow()).ok, true)
  server.intervene = faults.noConnection
  await syncNow()
  assert.equal(await nextTry(), MINUTE)
  assert.equal((await engine.status()).lastError, 'Could not reach the sync server.')
})

test('a server that asks for time gets it', async () => {
  for (const [retryAfter, seconds] of [
    ['120', 120],
    ['7200', 3600],
    ['0', 60],
    ['Sun, 27 Dec 2026 00:00:00 GMT', 60],
  ] as const) {
    server.intervene = faults.status(429, {}, { 'retry-after': retryAfter })
    await syncNow()
    const { nextRetryAt } = await engine.status()
    assert.equal(nextRetryAt! - clock.now(), seconds * 1000)
    clock.pass(45_000)
    const answer = await syncNow()
    assert.equal(answer.code, 'wait')
    assert.match(
      answer.ok ? '' : answer.error,
      seconds > 120 ? /in 60 min\.$/ : RegExp(`in ${seconds - 45} s\\.$`),
    )
    server.intervene = undefined
    await nextTry()
  }
})

test('each refusal of the server has its consequence', async () => {
  const onlyFor =
    (part: string, fault: Intervention): Intervention =>
    (request, answer) =>
      request.url.pathname.includes(part) ? fault(request, answer) : answer()

  server.intervene = onlyFor('bookmarks', faults.status(413))
  let answer = await syncNow()
  assert.equal(!answer.ok && answer.error, 'Sync storage is full (quota). Some data was not synced.')
  assert.deepEqual(pulled(), ['settings', 'bookmarks', 'history', 'tabs'])

  server.intervene = faults.html()
  answer = await syncNow()
  assert.equal(!answer.ok && answer.error, 'The sync server gave an unexpected answer (HTTP 200).')

  server.intervene = faults.status(401)
  answer = await syncNow()
  assert.equal(!answer.ok && answer.error, 'Your sync sign-in expired or was revoked. Sign in again.')
  const { state, reason, nextRetryAt } = answer.status
  assert.deepEqual([state, reason, nextRetryAt], ['signed-out', 'expired', null])
})

test('changes start a run after a while, and all that ask during a run share the next one', async () => {
  engine.notify('history')
  clock.pass(15_000)
  engine.notify('bookmarks')
  assert.equal(runs(), 0)
  clock.pass(5000)
  await until(() => runs() === 1)
  await isQuiet()

  let go = () => {}
  const held = new Promise<void>(resolve => {
    go = resolve
  })
  server.intervene = faults.held(held)
  const asked = Array.from({ length: 10 }, syncNow)
  await until(() => runs() === 2)
  asked.push(...Array.from({ length: 10 }, syncNow))
  server.intervene = undefined
  go()
  for (const answer of await Promise.all(asked)) assert.equal(answer.ok, true)
  assert.equal(runs(), 3)
})

test('a sign-out does not wait for a server that hangs', async () => {
  server.intervene = faults.held(new Promise(() => {}))
  const asked = syncNow()
  await until(() => runs() === 1)
  const left = engine.request('sync:signOut', undefined)
  const began = clock.now()
  await until(() => {
    clock.pass(1000)
    return Promise.race([left.then(() => true), sleep(5, false)])
  })
  // Its last words to the server have five seconds each.
  assert.ok(clock.now() - began <= 15_000)
  const { ok, status } = await left
  assert.deepEqual([ok, status.state, status.lastError], [true, 'signed-out', null])
  assert.equal((await asked).ok, false)
})

test('a run that was stopped begins again, and only then counts as done', async () => {
  for (const stop of [
    () => engine.request('sync:revokeDevice', { id: 99 }),
    () => engine.request('sync:deleteServerData', { confirm: 'ada@example.com' }),
  ]) {
    server.intervene = faults.held(new Promise(() => {}))
    const before = runs()
    const asked = syncNow()
    await until(() => runs() === before + 1)
    server.intervene = (request, answer) =>
      request.method === 'DELETE' ? faults.status(500)(request, answer) : answer()
    assert.equal((await stop()).ok, false)
    assert.equal((await asked).ok, true)
    assert.equal(pulled().at(-1), 'tabs')
    assert.equal(runs(), before + 2)
  }
})

test('a failure is logged without the pages that it is about', async t => {
  const written = new Map([['https://private.example/', { seen: true }]])
  const settings: Adapter = {
    ...mapAdapter(new Map([['b', 1]])),
    hashOf() {
      throw new ApplyError(new Error('disk full'), { written })
    },
  }
  const warn = t.mock.method(console, 'warn', () => {})
  engine = openTestEngine({ folder, clock, server, adapters: { settings } })
  assert.equal((await syncNow()).status.lastError, 'Sync failed: disk full')
  const log = format(...warn.mock.calls.flatMap(call => call.arguments))
  assert.match(log, /disk full/)
  assert.doesNotMatch(log, /private/)
})

test('after a restart sync goes on where it was', async () => {
  await syncNow()
  server.requests.length = 0
  engine = open()
  assert.equal((await syncNow()).ok, true)
  const cursors = server.requests.map(({ url }) => url.searchParams.get('since'))
  assert.deepEqual(cursors, ['1', '1', '1', '1'])
})
