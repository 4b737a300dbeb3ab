import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { serve } from '../../test/support/modelPlan.ts'
import { createSimulatedClock, type SimulatedClock } from '../../test/support/simulatedClock.ts'
import { faults, lies } from '../../test/support/syncFaults.ts'
import { createSyncServer, MAILBOX_PASSWORD, type SyncServer } from '../../test/support/syncServer.ts'
import { SyncClient } from './client.ts'
import { DAY } from './records.ts'

const EMAIL = 'ada@example.com'
let clock: SimulatedClock
let server: SyncServer
let client: SyncClient

async function signIn(): Promise<SyncClient> {
  const client = new SyncClient({ serverUrl: 'https://sync.example/', clock, fetch: server.fetch })
  await client.login(EMAIL, MAILBOX_PASSWORD, 'A computer')
  return client
}

async function signInWithKey({ syncKey, keyVersion, keyGen }: SyncClient): Promise<SyncClient> {
  const client = await signIn()
  client.useStoredKey(syncKey!, keyVersion, keyGen)
  return client
}

const page = (number: number) => ({
  key: `https://example.com/${number}`,
  value: { title: `Page ${number}` },
  modified: clock.now() + number,
})

beforeEach(async () => {
  clock = createSimulatedClock()
  server = createSyncServer(clock)
  client = await signIn()
  await client.setupKeys('correct horse')
})

test('another computer of the account gets what was sent, and the server can read none of it', async () => {
  const pages = Array.from({ length: 1501 }, (_, number) => page(number))
  await client.push('history', pages)
  await client.push('history', [{ key: pages[0]!.key, deleted: true, modified: clock.now() + DAY }])
  assert.deepEqual(
    server.requests.slice(-5).map(({ body }) => JSON.parse(body).items.length),
    [500, 500, 500, 1, 1],
  )
  assert.doesNotMatch(
    JSON.stringify(server.requests.map(({ body }) => body)),
    /example\.com\/|Page \d|correct horse/,
  )

  const other = await signIn()
  other.useStoredKey(await other.openKeyRecord('correct horse', await other.getKeys()), 1, 1)
  const { records, cursor, resetReason, skippedIds } = await other.pull('history')
  assert.deepEqual({ resetReason, skippedIds }, { resetReason: null, skippedIds: [] })
  assert.deepEqual(
    records.map(({ key, value, modified }) => ({ key, value, modified })),
    [...pages.slice(1), { key: pages[0]!.key, value: undefined, modified: clock.now() + DAY }],
  )
  assert.equal(records.at(-1)!.deleted, true)
  assert.deepEqual((await other.pull('history', cursor)).records, [])
})

test('a long batch is sent in parts that the server takes', async () => {
  const value = 'x'.repeat(60_000)
  await client.push(
    'pagebot',
    Array.from({ length: 70 }, (_, key) => ({ key: `${key}`, value, modified: clock.now() })),
  )
  assert.equal((await client.pull('pagebot')).records.length, 70)
})

test('rows that are not authentic are named and never read', async () => {
  await client.push('history', [page(1), page(2), page(3)])
  for (const lie of [lies.swappedRows, lies.alteredRows, lies.falseDeletions]) {
    server.intervene = lie
    const { records, skippedIds } = await client.pull('history')
    assert.deepEqual(records, [])
    assert.equal(skippedIds.length, 3)
  }
})

test('a server that cannot go on from a cursor gives all it has, and why', async () => {
  await client.push('history', [page(1), { ...page(2), deleted: true }, page(3)])
  const backup = server.backUp()
  const { cursor } = await client.pull('history')
  clock.pass(91 * DAY)
  server.purge()
  assert.equal((await client.pull('history', 1)).resetReason, 'purged')
  assert.equal((await client.pull('history', cursor)).resetReason, null)

  await client.push('history', [page(4), page(5)])
  server.restore(backup)
  const restored = await client.pull('history', cursor + 1)
  assert.equal(restored.resetReason, 'ahead')
  assert.equal(restored.records.length, 3)
})

test('whoever holds an earlier key learns of it, and changes nothing', async () => {
  const other = await signInWithKey(client)
  await client.push('history', [page(1)])
  const [account] = server.accounts.values()
  account!.keys!.key_gen = 2
  await assert.rejects(other.push('history', [page(2)]), { name: 'KeyChangedError', currentKeyGen: 2 })
  server.intervene = lies.alteredRows
  await assert.rejects(other.pull('history'), { name: 'KeyChangedError', currentKeyGen: 2 })
  assert.equal(account!.collections.history!.rows.size, 1)
})

test('an answer of another kind is never a success', async () => {
  const attempts: Record<string, () => Promise<unknown>> = {
    login: () => client.login(EMAIL, MAILBOX_PASSWORD, 'A computer'),
    devices: () => client.devices(),
    revoke: () => client.revokeDevice(1),
    deleteAccount: () => client.deleteAccount(),
    keys: () => client.getKeys(),
    push: () => client.push('history', [page(1)]),
    pull: () => client.pull('history'),
  }
  const { syncKey, token } = client
  for (const [name, attempt] of Object.entries(attempts)) {
    server.intervene = faults.html()
    await assert.rejects(attempt(), { name: 'SyncError', status: 200, body: null }, name)
  }
  for (const attempt of [client.setupKeys, client.changePassphrase]) {
    await assert.rejects(attempt.call(client, 'battery staple'), { name: 'UnconfirmedError' })
  }
  server.intervene = faults.status(302, '', { location: 'https://elsewhere.example/' })
  await assert.rejects(attempts.login!(), { name: 'SyncError', status: 302 })
  server.intervene = faults.noConnection
  await assert.rejects(attempts.login!(), { name: 'UnreachableError' })
  assert.deepEqual([client.syncKey, client.token, client.keyVersion], [syncKey, token, 1])

  server.intervene = undefined
  await client.push('history', [page(1)])
  server.intervene = lies.endlessNext
  await assert.rejects(client.pull('history'), { name: 'SyncError', status: 200 })
})

test('a password goes to nobody else, and an answer without end is given up', async () => {
  const received: string[] = []
  const elsewhere = await serve((_, body, response) => {
    received.push(body)
    response.end('{}')
  })
  const first = await serve((_, _body, response) =>
    response.writeHead(307, { location: `${elsewhere.address}/api/v1/login` }).end(),
  )
  const redirected = new SyncClient({ serverUrl: first.address, clock, fetch })
  await assert.rejects(redirected.login(EMAIL, MAILBOX_PASSWORD, 'A computer'), { status: 307 })
  assert.deepEqual(received, [])
  for (const { close } of [first, elsewhere]) close()

  const chunk = new Uint8Array(2 ** 20)
  const endless = async () =>
    new Response(new ReadableStream({ pull: controller => controller.enqueue(chunk) }))
  const flooded = new SyncClient({ serverUrl: 'https://sync.example', clock, fetch: endless })
  await assert.rejects(flooded.devices(), { name: 'UnreachableError' })
})

test('a server that does not answer is given up, a sign-in later than the rest', async () => {
  server.intervene = faults.held(new Promise(() => {}))
  client.timeoutMs = 5000
  const ended: string[] = []
  const attempts = {
    devices: client.devices(),
    login: client.login(EMAIL, MAILBOX_PASSWORD, 'A computer'),
  }
  const failures = Object.entries(attempts).map(([name, attempt]) =>
    assert.rejects(attempt, { name: 'UnreachableError' }).then(() => ended.push(name)),
  )
  clock.pass(5000)
  await failures[0]
  assert.deepEqual(ended, ['devices'])
  clock.pass(40_000)
  await Promise.all(failures)
})
