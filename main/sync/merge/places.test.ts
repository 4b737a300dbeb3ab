import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, before, beforeEach, mock, test } from 'node:test'
import '../../../test/support/quickScrypt.ts'
import {
  EMAIL,
  type SimulatedComputer,
  signIn,
  startComputer,
} from '../../../test/support/simulatedComputer.ts'
import { faults } from '../../../test/support/syncFaults.ts'
import { createSyncServer, type SyncServer } from '../../../test/support/syncServer.ts'
import { type Account, createAccount } from '../../../test/support/syncWorld.ts'
import { DAY } from '../records.ts'

/** Two computers with a real history each. */

const PAGE = 'https://a.example/'
const MINUTE = 60_000

let account: Account
let folder: string
let now: number
let server: SyncServer
let one: SimulatedComputer
let other: SimulatedComputer

before(async () => {
  account = await createAccount()
})
beforeEach(async () => {
  mock.method(console, 'warn', () => {})
  folder = mkdtempSync(join(tmpdir(), 'sync-places-'))
  now = Date.UTC(2026, 0, 1)
  server = createSyncServer({ now: () => now })
  const start = async (name: string) => {
    const own = { name, folder: join(folder, name), time: () => now, server, syncKey: account.syncKey }
    const computer = await startComputer(own)
    server.accounts.get(EMAIL)!.keys = account.keys
    return computer
  }
  one = await start('A')
  other = await start('B')
})
afterEach(() => {
  for (const computer of [one, other]) computer.close()
  mock.restoreAll()
  rmSync(folder, { recursive: true })
})

async function sync(...computers: SimulatedComputer[]): Promise<void> {
  for (const computer of computers) {
    now += MINUTE
    assert.equal(await computer.sync(), undefined)
  }
}

/** Gives how many computers had something to send. */
async function restlessness(): Promise<number> {
  for (let round = 0; round < 3; round++) await sync(one, other)
  const before = server.requests.length
  await sync(one, other)
  return server.requests.slice(before).filter(({ method }) => method === 'POST').length
}

const visit = (computer: SimulatedComputer) =>
  computer.places('updatePlace', { pageData: { url: PAGE, title: 'A page' }, flags: { isNewVisit: true } })
const bookmark = (computer: SimulatedComputer, title: string) =>
  computer.places('updatePlace', { pageData: { url: PAGE, title, isBookmarked: true } })
const titles = () =>
  [one, other].map(computer => computer.places('getPlace', { pageData: { url: PAGE } })?.title)
const lastVisits = () =>
  [one, other].map(computer => computer.places('getPlace', { pageData: { url: PAGE } })?.lastVisit)

test('a clock that was months ahead costs nobody any history', async () => {
  visit(one)
  const visited = now
  await sync(one, other, one)
  for (const syncsMeanwhile of [true, false]) {
    one.skew = 60 * DAY
    one.tidyUp()
    assert.deepEqual(lastVisits(), [undefined, visited])
    if (syncsMeanwhile) await sync(one, one, other)
    one.skew = 0
    await sync(one, other, one)
    assert.deepEqual(lastVisits(), [visited, visited])
  }

  // Another month is wrong, and a visit made in it must not pass for the latest one.
  one.skew = 60 * DAY
  one.tidyUp()
  await sync(one)
  one.skew = -60 * DAY
  visit(one)
  await sync(one, other, one, other)
  assert.deepEqual(lastVisits(), [visited, visited])
})

test('a row that nobody can read does not hold up the latest visit', async () => {
  const program = await signIn({ name: 'Another program', time: () => now, server })
  program.useStoredKey(Buffer.alloc(32), 1, 1)
  await program.push('history', [{ key: 'https://odd.example/', value: {}, modified: now }])
  visit(other)
  await sync(other)
  visit(one)
  const visited = now
  await sync(one, one, other)
  assert.deepEqual(lastVisits(), [visited, visited])
})

test('a visit that nobody heard of for weeks does not replace a later one', async () => {
  await sync(one, other)
  visit(one)
  now += 40 * DAY
  visit(other)
  const visited = now
  await sync(other, one)
  now += 3 * DAY
  await sync(one, other)
  assert.deepEqual(lastVisits(), [visited, visited])
})

test('a computer that joins keeps its tags, and the others get them', async () => {
  const setTags = (computer: SimulatedComputer, title: string, tags: string[]) =>
    computer.places('updatePlace', { pageData: { url: PAGE, title, isBookmarked: true, tags } })
  const bookmarks = () =>
    [one, other].map(computer => {
      const { title, tags } = computer.places('getPlace', { pageData: { url: PAGE } })!
      return [title, ...tags].join(' ')
    })
  setTags(one, 'Mine', ['tea', 'red'])
  setTags(other, 'Theirs', ['tea', 'blue'])
  await sync(one, other, one)
  assert.deepEqual(bookmarks(), ['Mine tea red blue', 'Mine tea red blue'])
  assert.equal(await restlessness(), 0)

  // From then on a tag can be removed.
  setTags(one, 'Mine', ['blue'])
  await sync(one, other, one)
  assert.deepEqual(bookmarks(), ['Mine blue', 'Mine blue'])
})

test('bookmarks that stay apart keep their names without an end of sending', async () => {
  for (const [computer, name] of [
    [one, 'Mine'],
    [other, 'Theirs'],
  ] as const) {
    await computer.setTypes({ bookmarks: false })
    visit(computer)
    bookmark(computer, name)
  }
  assert.equal(await restlessness(), 0)
  assert.deepEqual(titles(), ['Mine', 'Theirs'])
})

test('items that no computer makes come to rest too', async () => {
  const program = await signIn({ name: 'Another program', time: () => now, server })
  program.useStoredKey(account.syncKey, 1, 1)
  const value = { title: 'Odd', tags: [] }
  // The history would give this one back under another address.
  const halfACharacter = { key: 'https://odd.example/\ud800', value, modified: now }
  await program.push('bookmarks', [halfACharacter, { key: PAGE, value, modified: Number.MAX_SAFE_INTEGER }])
  await sync(one, other)
  assert.deepEqual(titles(), ['Odd', 'Odd'])
  assert.equal(other.places('getAllPlaces', {}).length, 1)
  for (const name of ['First', 'Second']) {
    bookmark(one, name)
    assert.equal(await restlessness(), 0)
    assert.deepEqual(titles(), [name, name])
  }
})

test('a change whose arrival nobody confirmed does not undo what others made of it since', async () => {
  bookmark(one, 'First')
  await sync(one, other)
  async function sendUnheard(): Promise<void> {
    server.intervene = (request, answer) =>
      request.method === 'POST' ? faults.lostAnswer(request, answer) : answer()
    // Once more at the next attempt, which must not make the change a newer one.
    for (const _ of [1, 2]) {
      now += MINUTE
      assert.match((await other.sync()) ?? '', /reach/)
    }
    server.intervene = undefined
    await sync(one)
  }
  bookmark(other, 'Secnod')
  await sendUnheard()
  assert.deepEqual(titles(), ['Secnod', 'Secnod'])
  bookmark(one, 'Second')
  await sync(one, other, one)
  assert.deepEqual(titles(), ['Second', 'Second'])

  other.places('deleteHistory', { pageData: { url: PAGE } })
  await sendUnheard()
  assert.deepEqual(titles(), [undefined, undefined])
  bookmark(one, 'Again')
  await sync(one, other, one)
  assert.deepEqual(titles(), ['Again', 'Again'])

  // What was changed back meanwhile is a change, too.
  bookmark(other, 'Wrong')
  await sendUnheard()
  bookmark(other, 'Again')
  await sync(other, one)
  assert.deepEqual(titles(), ['Again', 'Again'])
})
