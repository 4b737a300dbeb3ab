import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  change,
  clock,
  computer,
  EMAIL,
  NEW_PASSPHRASE,
  PASSPHRASE,
  server,
  settle,
  signIn,
  syncNow,
} from '../../test/support/syncComputer.ts'
import { faults, lies } from '../../test/support/syncFaults.ts'
import { type Intervention, MAILBOX_PASSWORD } from '../../test/support/syncServer.ts'

const codeOf = (answer: { code?: string }) => answer.code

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
