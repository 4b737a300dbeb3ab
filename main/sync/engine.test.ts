import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { DEFAULT_SYNC_SERVER } from '../../messages/sync.ts'
import '../../test/support/quickScrypt.ts'
import { createSimulatedClock, type SimulatedClock } from '../../test/support/simulatedClock.ts'
import { mapAdapter, openTestEngine } from '../../test/support/syncEngine.ts'
import { faults, lies } from '../../test/support/syncFaults.ts'
import {
  createSyncServer,
  type Intervention,
  MAILBOX_PASSWORD,
  type SyncServer,
} from '../../test/support/syncServer.ts'
import type { EngineOptions, SyncEngine } from './engine.ts'
import { defaultServerUrl } from './serverUrl.ts'

const EMAIL = 'ada@example.com'
const PASSPHRASE = 'correct horse'
const NEW_PASSPHRASE = 'battery staple'
const OWN_SERVER = 'https://own.example'

let base: string
let clock: SimulatedClock
let server: SyncServer

interface Computer {
  engine: SyncEngine
  folder: string
  bookmarks: Map<string, unknown>
  restart(options?: Partial<EngineOptions>): void
}

function computer(name: string): Computer {
  const folder = join(base, name)
  const bookmarks = new Map<string, unknown>()
  const adapters = { bookmarks: mapAdapter(bookmarks) }
  const open = (options?: Partial<EngineOptions>) =>
    openTestEngine({ folder, clock, server, adapters }, options)
  const made: Computer = {
    engine: open(),
    folder,
    bookmarks,
    restart(options) {
      void made.engine.stop()
      made.engine = open(options)
    },
  }
  return made
}

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'corvella-sync-'))
  clock = createSimulatedClock()
  server = createSyncServer(clock)
})
afterEach(() => rmSync(base, { recursive: true }))

async function signIn({ engine }: Computer, passphrase = PASSPHRASE) {
  const { status } = await engine.request('sync:signIn', { email: EMAIL, password: MAILBOX_PASSWORD })
  const isNew = status.passphraseMode === 'create'
  return engine.request(isNew ? 'sync:setupPassphrase' : 'sync:unlock', { passphrase })
}

const syncNow = ({ engine }: Computer) => engine.request('sync:syncNow', undefined)
const change = ({ engine }: Computer, rotate: boolean, current = PASSPHRASE, next = NEW_PASSPHRASE) =>
  engine.request('sync:changePassphrase', { current, next, rotate })
const codeOf = (answer: { code?: string }) => answer.code

async function settle(...computers: Computer[]) {
  for (let round = 0; round < 3; round++) {
    for (const each of computers) {
      clock.pass(1000)
      assert.equal((await syncNow(each)).ok, true)
    }
  }
}

const liveRows = () => {
  const { rows } = server.accounts.get(EMAIL)!.collections.bookmarks!
  return [...rows.values()].filter(({ deleted }) => !deleted).length
}

test('a passphrase change leaves the other computers alone', async () => {
  const [one, other] = [computer('one'), computer('other')]
  one.bookmarks.set('a', 1)
  assert.equal(codeOf(await signIn(one, 'short')), 'too-short')
  assert.equal((await one.engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })).ok, true)
  assert.equal(codeOf(await signIn(other, NEW_PASSPHRASE)), 'wrong-passphrase')
  assert.equal((await other.engine.request('sync:unlock', { passphrase: PASSPHRASE })).ok, true)

  assert.equal((await change(one, false)).ok, true)
  one.bookmarks.set('b', 2)
  await settle(one, other)
  assert.deepEqual(other.bookmarks, one.bookmarks)
  assert.equal(codeOf(await change(other, false)), 'wrong-passphrase')
})

/** The server takes a key record, and is heard no more. */
const breakAfterKeys: Intervention = (request, answer) => {
  if (request.method !== 'PUT') return answer()
  server.intervene = faults.noConnection
  return faults.lostAnswer(request, answer)
}

test('a second try finds out whether the first passphrase of an account holds', async () => {
  const [one, other] = [computer('one'), computer('other')]
  for (const [each, email] of [
    [one, EMAIL],
    [other, 'bob@example.com'],
  ] as const) {
    await each.engine.request('sync:signIn', { email, password: MAILBOX_PASSWORD })
    server.intervene = breakAfterKeys
    const answer = await each.engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })
    assert.match(answer.ok ? '' : answer.error, /may hold already/)
    server.intervene = undefined
  }
  assert.equal((await one.engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })).ok, true)
  assert.equal((await syncNow(one)).ok, true)

  const answer = await other.engine.request('sync:setupPassphrase', { passphrase: NEW_PASSPHRASE })
  assert.deepEqual([codeOf(answer), answer.status.passphraseMode], ['wrong-passphrase', 'unlock'])
  assert.equal((await other.engine.request('sync:unlock', { passphrase: PASSPHRASE })).ok, true)
})

test('the user learns which passphrase holds, also when an answer is lost', async () => {
  const one = computer('one')
  const loseAnswer: Intervention = (request, answer) =>
    request.method === 'PUT' ? faults.lostAnswer(request, answer) : answer()
  server.intervene = loseAnswer
  assert.equal((await signIn(one)).ok, true)
  assert.equal((await change(one, false)).ok, true)
  assert.equal((await change(one, true, NEW_PASSPHRASE, PASSPHRASE)).ok, true)
  assert.equal((await syncNow(one)).ok, true)

  for (const [rotate, current, next] of [
    [false, PASSPHRASE, NEW_PASSPHRASE],
    [true, NEW_PASSPHRASE, PASSPHRASE],
  ] as const) {
    server.intervene = breakAfterKeys
    const answer = await change(one, rotate, current, next)
    assert.match(answer.ok ? '' : answer.error, /may hold already/)
    server.intervene = undefined
    assert.equal((await change(one, rotate, current, next)).ok, true)
    assert.equal(codeOf(await change(one, rotate, current, next)), 'wrong-passphrase')
    assert.equal((await syncNow(one)).ok, true)
  }
})

test('with a new sync key the others ask once, and nothing is lost or comes back', async () => {
  const [one, other, late] = [computer('one'), computer('other'), computer('late')]
  for (const key of ['kept', 'deleted']) one.bookmarks.set(key, key)
  for (const each of [one, other, late]) await signIn(each)
  await settle(one, other, late)
  one.bookmarks.delete('deleted')
  // No time passes, in which the third one would hear of it.
  await syncNow(one)

  // The other computer is as fast as to send something between the copy of its data and the new key.
  server.intervene = async ({ method, url }, answer) => {
    if (method !== 'PUT' || !url.pathname.endsWith('/keys')) return answer()
    server.intervene = undefined
    other.bookmarks.set('meanwhile', 1)
    // The second run learns that the server has it.
    for (let run = 0; run < 2; run++) await syncNow(other)
    return answer()
  }
  assert.equal((await change(one, true)).ok, true)

  const changeOther = () => change(other, false, NEW_PASSPHRASE, PASSPHRASE)
  assert.equal(codeOf(await changeOther()), 'conflict')
  assert.equal((await changeOther()).status.state, 'needs-passphrase')
  for (const each of [other, late]) {
    assert.equal((await syncNow(each)).ok, false)
    const { state, reason } = await each.engine.status()
    assert.deepEqual([state, reason], ['needs-passphrase', 'key-changed'])
    // The server brings back the record that somebody else may be able to open.
    server.intervene = lies.oldKeys(server)
    assert.equal(codeOf(await each.engine.request('sync:unlock', { passphrase: PASSPHRASE })), 'key-check')
    server.intervene = undefined
    assert.equal((await each.engine.request('sync:unlock', { passphrase: NEW_PASSPHRASE })).ok, true)
    // Nobody has to tell it of the deletion again.
    await syncNow(each)
    assert.ok(!each.bookmarks.has('deleted'))
  }
  await settle(one, other, late)
  const expected = new Map<string, unknown>([
    ['kept', 'kept'],
    ['meanwhile', 1],
  ])
  for (const { bookmarks } of [one, other, late]) assert.deepEqual(bookmarks, expected)
  // The third is the one that came in between, under the old key.
  assert.equal(liveRows(), 3)
})

test('a sync key that was replaced stays refused while the profile syncs with another account', async () => {
  const one = computer('one')
  await signIn(one)
  assert.equal((await change(one, true)).ok, true)
  for (const email of ['bob@example.com', EMAIL]) {
    await one.engine.request('sync:signOut', undefined)
    await one.engine.request('sync:signIn', { email, password: MAILBOX_PASSWORD })
    await one.engine.request('sync:confirmAccount', { merge: true })
    if (email === EMAIL) server.intervene = lies.oldKeys(server)
    else await one.engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })
  }
  assert.equal(codeOf(await one.engine.request('sync:unlock', { passphrase: PASSPHRASE })), 'key-check')
  server.intervene = undefined
  assert.equal((await one.engine.request('sync:unlock', { passphrase: NEW_PASSPHRASE })).ok, true)
})

test('the same address on two servers has two sync keys, and both stay good', async () => {
  const [one, other] = [computer('one'), computer('other')]
  await signIn(one)
  const accounts = { '': server.accounts, [OWN_SERVER]: new Map() }
  server.accounts = accounts[OWN_SERVER]
  await signIn(other)
  assert.equal((await change(other, true)).ok, true)
  for (const [url, passphrase] of [
    [OWN_SERVER, NEW_PASSPHRASE],
    ['', PASSPHRASE],
  ] as const) {
    await one.engine.request('sync:signOut', undefined)
    server.accounts = accounts[url]
    await one.engine.request('sync:setServerUrl', { url })
    assert.equal((await signIn(one, passphrase)).ok, true)
  }
})

test('a profile whose sign-in has expired can go on at another server', async () => {
  const [one, other] = [computer('one'), computer('other')]
  one.bookmarks.set('a', 1)
  await signIn(one)
  await settle(one)
  server.accounts.get(EMAIL)!.devices.clear()
  await one.engine.request('sync:devices', undefined)

  server.accounts = new Map()
  for (const key of ['b', 'c']) other.bookmarks.set(key, 1)
  await signIn(other)
  await settle(other)
  // Not every server tells when an account was made.
  server.accounts.get(EMAIL)!.createdAt = ''
  await one.engine.request('sync:setServerUrl', { url: OWN_SERVER })
  await signIn(one)
  await settle(one, other)
  for (const { bookmarks } of [one, other]) assert.deepEqual([...bookmarks.keys()].sort(), ['a', 'b', 'c'])
})

/** Both ways leave the profile where it is signed out, and can sign in at the other server. */
const moves: Record<string, (one: Computer) => Promise<unknown>> = {
  async 'in the panel'(one) {
    server.accounts.get(EMAIL)!.devices.clear()
    await one.engine.request('sync:devices', undefined)
    return one.engine.request('sync:setServerUrl', { url: OWN_SERVER })
  },
  'by the environment': async one => one.restart({ defaultServerUrl: OWN_SERVER }),
}

for (const [way, move] of Object.entries(moves)) {
  test(`nothing is lost when the account moves, ${way}, to a server that began with an older copy`, async () => {
    const [one, other] = [computer('one'), computer('other')]
    const keys = Array.from({ length: 20 }, (_, index) => `a${index}`)
    for (const key of keys) one.bookmarks.set(key, 1)
    await signIn(one)
    await settle(one)
    const copy = server.backUp()
    one.bookmarks.set('since the copy', 1)
    await settle(one)

    await move(one)
    server.accounts = copy
    await signIn(other)
    for (const version of [2, 3]) {
      for (const key of keys) other.bookmarks.set(key, version)
      await settle(other)
    }
    await signIn(one)
    await settle(one, other)
    for (const { bookmarks } of [one, other]) {
      assert.deepEqual([...bookmarks.keys()].sort(), [...keys, 'since the copy'].sort())
    }
  })
}

test('a new sync key that the server does not take leaves nothing behind', async () => {
  const one = computer('one')
  one.bookmarks.set('a', 1)
  await signIn(one)
  await settle(one)
  const refuse =
    (method: string, fault: Intervention): Intervention =>
    (request, answer) =>
      request.method === method ? fault(request, answer) : answer()
  for (const [intervention, error] of [
    [refuse('POST', faults.status(413)), 'Sync storage is full (quota).'],
    [refuse('PUT', faults.noConnection), 'Could not reach the sync server.'],
    [refuse('PUT', faults.status(412)), 'The keys changed on another device. Try again.'],
  ] as const) {
    server.intervene = intervention
    const answer = await change(one, true)
    assert.equal(!answer.ok && answer.error, error)
    server.intervene = undefined
    await settle(one)
    assert.equal(liveRows(), 1, error)
  }

  // It takes the key, and then nothing more for a while.
  server.intervene = ({ method }, answer) => {
    if (method === 'PUT') server.intervene = faults.status(500)
    return answer()
  }
  assert.equal((await change(one, true)).ok, true)
  server.intervene = undefined
  await settle(one)
  assert.equal(liveRows(), 1)
  await change(one, false, NEW_PASSPHRASE, PASSPHRASE)

  // The program ends before it has written all of the new key's files.
  const secret = join(one.folder, 'secret.bin')
  const before = readFileSync(secret)
  assert.equal((await change(one, true)).ok, true)
  await settle(one)
  writeFileSync(secret, before)
  one.restart()
  assert.equal((await one.engine.status()).state, 'needs-passphrase')
  assert.equal((await one.engine.request('sync:unlock', { passphrase: NEW_PASSPHRASE })).ok, true)
  await change(one, false, NEW_PASSPHRASE, PASSPHRASE)

  // The server has taken the key, but nobody here learns of it.
  server.intervene = breakAfterKeys
  assert.equal((await change(one, true)).ok, false)
  server.intervene = undefined
  one.bookmarks.set('b', 2)
  assert.equal((await syncNow(one)).ok, false)
  assert.equal((await one.engine.request('sync:unlock', { passphrase: NEW_PASSPHRASE })).ok, true)
  await settle(one)
  const other = computer('other')
  await signIn(other, NEW_PASSPHRASE)
  await settle(other)
  assert.deepEqual(other.bookmarks, one.bookmarks)
  assert.equal(liveRows(), 2)
})

test('all data goes to the server under a new key, also when that could not be kept at first', async () => {
  const [one, other] = [computer('one'), computer('other')]
  let isFull = false
  one.restart({
    async writeFile(path, content) {
      if (isFull && path.endsWith('secret.bin')) throw new Error('No space left')
      writeFileSync(path, content)
    },
  })
  one.bookmarks.set('a', 1)
  await signIn(one)
  await settle(one)
  const account = server.accounts.get(EMAIL)!
  account.keys = undefined
  account.devices.clear()
  await one.engine.request('sync:devices', undefined)
  await one.engine.request('sync:signIn', { email: EMAIL, password: MAILBOX_PASSWORD })
  isFull = true
  const setUp = () => one.engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })
  const { ok, status } = await setUp()
  assert.deepEqual([ok, status.state], [false, 'needs-passphrase'])
  isFull = false
  assert.equal((await setUp()).ok, true)
  await settle(one)
  await signIn(other)
  await settle(other)
  assert.deepEqual(other.bookmarks, one.bookmarks)

  isFull = true
  assert.equal((await change(one, true)).ok, false)
  isFull = false
  await syncNow(one)
  assert.equal((await one.engine.status()).reason, 'key-changed')
  assert.equal((await one.engine.request('sync:unlock', { passphrase: NEW_PASSPHRASE })).ok, true)
  await settle(one)
})

test('what a computer has lost of its files costs no data, here or elsewhere', async () => {
  const [one, other] = [computer('one'), computer('other')]
  for (const key of ['a', 'b', 'c']) one.bookmarks.set(key, key)
  for (const each of [one, other]) await signIn(each)
  await settle(one, other)
  for (const file of ['shadow-bookmarks.bin', 'remote.bin', 'state.json', 'secret.bin']) {
    // While this computer is off, the other one goes on.
    clock.pass(60_000)
    other.bookmarks.set('a', file)
    other.bookmarks.delete('b')
    await settle(other)
    writeFileSync(join(one.folder, file), 'damaged')
    one.restart()
    const { state, reason } = await one.engine.status()
    // Sync must not pass for something that the user has never turned on.
    if (file === 'secret.bin') assert.deepEqual([state, reason], ['signed-out', 'expired'])
    if (state === 'signed-out') await signIn(one)
    await settle(one, other)
    assert.equal(one.bookmarks.get('a'), file)
    assert.deepEqual(one.bookmarks, other.bookmarks)
    assert.ok(one.bookmarks.has('c'))
  }
})

test('a sign-in waits for its own server while the environment names another one', async () => {
  const one = computer('one')
  await signIn(one)
  await settle(one)
  const [token] = server.accounts.get(EMAIL)!.devices.keys()
  // Earlier versions did not write down whose it is.
  const file = join(one.folder, 'state.json')
  const { accountServer: _, ...earlier } = JSON.parse(readFileSync(file, 'utf8'))
  writeFileSync(file, JSON.stringify(earlier))
  one.restart()
  await settle(one)

  const elsewhere = { defaultServerUrl: OWN_SERVER }
  const phase = async () => {
    const { state, reason } = await one.engine.status()
    return [state, reason]
  }
  one.restart(elsewhere)
  assert.deepEqual(await phase(), ['signed-out', null])
  one.restart()
  await settle(one)

  // The program ends before it has written the new sign-in.
  async function writeFile(path: string, content: string | Buffer): Promise<void> {
    if (path.endsWith('secret.bin')) throw new Error('No space left')
    writeFileSync(path, content)
  }
  one.restart({ ...elsewhere, writeFile })
  assert.equal((await signIn(one)).ok, false)
  one.restart(elsewhere)
  assert.deepEqual(await phase(), ['signed-out', null])
  await signIn(one)
  await settle(one)
  const isMisled = server.requests.some(
    ({ url, headers }) => url.origin === OWN_SERVER && headers.get('authorization')?.endsWith(token!),
  )
  assert.ok(!isMisled)
})

test('a sign-in, or the end of it, is told only where it was made, and there at once', async () => {
  const one = computer('one')
  await signIn(one)
  one.restart({ defaultServerUrl: OWN_SERVER })
  const goTo = async (url: string) => (await one.engine.request('sync:setServerUrl', { url })).status
  assert.notEqual((await goTo('https://sync.example')).state, 'signed-out')
  await settle(one)

  server.accounts.get(EMAIL)!.devices.clear()
  await one.engine.request('sync:devices', undefined)
  assert.equal((await goTo(OWN_SERVER)).reason, null)
  assert.equal((await goTo('https://sync.example')).reason, 'expired')
})

test('of two changes at once, the later one holds after a restart', async () => {
  const one = computer('one')
  let delay = 50
  one.restart({
    async writeFile(path, content) {
      const wait = delay
      delay = 0
      await sleep(wait)
      writeFileSync(path, content)
    },
  })
  const pause = (paused: boolean) => one.engine.request('sync:pause', { paused })
  await Promise.all([pause(true), pause(false)])
  one.restart()
  assert.equal((await one.engine.status()).paused, false)
})

test('a late answer about an earlier sign-in leaves the next one alone', async () => {
  const one = computer('one')
  await signIn(one)
  await settle(one)
  let release = () => {}
  const released = new Promise<void>(resolve => {
    release = resolve
  })
  server.intervene = async (_, answer) => {
    server.intervene = undefined
    await released
    return answer()
  }
  const listed = one.engine.request('sync:devices', undefined)
  await one.engine.request('sync:signOut', undefined)
  await signIn(one)
  release()
  assert.equal((await listed).ok, true)
  await settle(one)
})

test('a token goes to no other server than the one that has given it', async () => {
  const one = computer('one')
  await one.engine.request('sync:setServerUrl', { url: `${OWN_SERVER}:443/` })
  await signIn(one)
  await settle(one)
  for (const state of ['', '{"serverUrl":"http://own.example"}']) {
    writeFileSync(join(one.folder, 'state.json'), state)
    one.restart()
    const before = server.requests.length
    assert.equal((await one.engine.status()).state, 'signed-out')
    assert.equal(server.requests.length, before)
    await one.engine.request('sync:setServerUrl', { url: OWN_SERVER })
    await signIn(one)
    await settle(one)
  }
  for (const url of [
    'http://own.example',
    `${OWN_SERVER}/path`,
    `${OWN_SERVER}?a`,
    'https://ada@own.example',
    'own',
    'http://[::1]',
  ]) {
    assert.equal(
      (await computer(url.replaceAll('/', '')).engine.request('sync:setServerUrl', { url })).ok,
      false,
      url,
    )
    process.env.CORVELLA_SYNC_URL = url
    assert.equal(defaultServerUrl(), DEFAULT_SYNC_SERVER, url)
  }
})
