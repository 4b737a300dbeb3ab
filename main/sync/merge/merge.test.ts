import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, mock, test } from 'node:test'
import '../../../test/support/quickScrypt.ts'
import type { Json } from '../../../messages/define.ts'
import type { ProfileLook } from '../../../messages/profiles.ts'
import { createSimulatedClock, type SimulatedClock } from '../../../test/support/simulatedClock.ts'
import { mapAdapter, openTestEngine } from '../../../test/support/syncEngine.ts'
import { lies } from '../../../test/support/syncFaults.ts'
import { createSyncServer, MAILBOX_PASSWORD, type SyncServer } from '../../../test/support/syncServer.ts'
import type { PageBotSnapshot } from '../../pageBot/corvPageBot.ts'
import { createExtensionsAdapter } from '../adapters/extensions.ts'
import { createPagebotAdapter } from '../adapters/pagebot.ts'
import { createProfileAdapter } from '../adapters/profile.ts'
import { createSettingsAdapters } from '../adapters/settings.ts'
import type { EngineOptions, SyncEngine } from '../engine.ts'
import type { Adapter } from '../records.ts'

let folder: string
let clock: SimulatedClock
let server: SyncServer

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sync-merge-'))
  clock = createSimulatedClock()
  server = createSyncServer(clock)
  // The pause before the second look at many deletions begins with a warning.
  mock.method(console, 'warn', () => setImmediate(() => clock.pass(1500)))
})

afterEach(() => {
  mock.restoreAll()
  rmSync(folder, { recursive: true, force: true })
})

async function open(
  name: string,
  adapters: Partial<EngineOptions['adapters']>,
  options: Partial<EngineOptions> = {},
): Promise<SyncEngine> {
  const engine = openTestEngine({ folder: join(folder, name), clock, server, adapters }, options)
  const account = { email: 'ada@example.com', password: MAILBOX_PASSWORD, deviceName: name }
  const { status } = await engine.request('sync:signIn', account)
  const request = status.passphraseMode === 'create' ? 'sync:setupPassphrase' : 'sync:unlock'
  await engine.request(request, { passphrase: 'correct horse' })
  return engine
}

async function run(...engines: SyncEngine[]): Promise<void> {
  for (const engine of engines) {
    clock.pass(1000)
    const answer = await engine.request('sync:syncNow', undefined)
    assert.ok(answer.ok, JSON.stringify(answer))
  }
}

const items = (count: number) =>
  new Map<string, unknown>(
    Array.from({ length: count }, (_, number) => [`https://${number}.example/`, number]),
  )

/** Gives fewer items at the next look, and at the one after it something else again. */
function withLooks(all: Map<string, unknown>, looks: (number | Error)[]): Adapter {
  const adapter = mapAdapter(all)
  return {
    ...adapter,
    async snapshot() {
      const look = looks.shift() ?? all.size
      if (look instanceof Error) throw look
      return { L: new Map([...all].slice(0, look)) }
    },
  }
}

test('very many deletions go out only when a second look confirms them', async () => {
  const other = items(0)
  const looks: (number | Error)[] = []
  const first = await open('first', { bookmarks: withLooks(items(40), looks) })
  const second = await open('second', { bookmarks: mapAdapter(other) })
  const cases: { looks: (number | Error)[]; left: number; reset?: boolean }[] = [
    { looks: [10, 40], left: 40 },
    { looks: [10, new Error('busy')], left: 40 },
    // Nor does a comparison with all that the server has.
    { looks: [10, new Error('busy')], left: 40, reset: true },
    // Half of them is not very many.
    { looks: [20], left: 20 },
    { looks: [40], left: 40 },
    { looks: [10, 25], left: 25 },
  ]
  await run(first, second)
  for (const { looks: next, left, reset } of cases) {
    looks.push(...next)
    if (reset) server.intervene = lies.falseReset(1e6)
    await run(first)
    server.intervene = undefined
    await run(second)
    assert.equal(other.size, left, String(next))
  }
})

test('a server that says to have forgotten nearly everything takes nothing from anybody', async () => {
  const [mine, other] = [items(30), items(0)]
  const first = await open('first', { bookmarks: mapAdapter(mine) })
  const second = await open('second', { bookmarks: mapAdapter(other) })
  await run(first, second, first)
  server.intervene = async (request, answer) => {
    const reply = await lies.missingRows(request, answer)
    return lies.falseReset(1e6)(request, () => reply)
  }
  await run(first)
  server.intervene = undefined
  other.set('https://new.example/', 1)
  await run(second, first)
  assert.equal(mine.size, 31)
  assert.deepEqual(mine, other)
})

test('an item that is too large stays here, and the others travel', async () => {
  const [mine, other] = [items(2), items(0)]
  mine.set('https://large.example/', 'x'.repeat(70_000))
  const first = await open('first', { bookmarks: mapAdapter(mine) })
  await run(first, await open('second', { bookmarks: mapAdapter(other) }))
  assert.equal((await first.status()).counts.tooLarge, 1)
  assert.deepEqual(other, items(2))
})

test('a setting goes back to none here while another computer changes it', async () => {
  const stores = [new Map<string, Json>(), new Map<string, Json>()] as const
  const engineOf = (name: string, stored: Map<string, Json>) =>
    open(name, {
      settings: createSettingsAdapters({
        get: key => stored.get(key),
        set: (key, value) => void stored.set(key, value),
      }).settings,
    })
  const [mine, theirs] = stores
  mine.set('customUserAgent', 'one')
  const [first, second] = [await engineOf('first', mine), await engineOf('second', theirs)]
  await run(first, second)
  mine.set('customUserAgent', null)
  theirs.set('customUserAgent', 'two')
  await run(first, second, first)
  assert.deepEqual(
    stores.map(stored => stored.get('customUserAgent')),
    ['two', 'two'],
  )
})

/** What a profile keeps in lists of its own. `id` is another one after a loss. */
interface Lists {
  id: string
  look: ProfileLook
  extensions: string[]
}

const EXTENSIONS = ['a', 'b', 'c', 'd'].map(letter => letter.repeat(32))
const look = (name: string): ProfileLook => ({ name, color: '#000000', avatar: null })

const adaptersOf = (own: Lists) => ({
  profile: createProfileAdapter({
    getLook: async () => own.look,
    async setLook(wanted) {
      own.look = wanted as ProfileLook
      return { ok: true }
    },
    listedSince: async () => own.id,
  }),
  extensions: createExtensionsAdapter({
    list: async () => own.extensions.map(id => ({ id, name: id, source: 'webstore' })),
    listId: () => own.id,
  }),
})

const offersTo = async (engine: SyncEngine): Promise<string[]> =>
  (await engine.request('sync:getOffers', undefined)).offers.map(({ id }) => id)

test('lists that were lost come back from the other computers, and take nothing from them', async () => {
  const offered = EXTENSIONS.slice(0, 1)
  const mine: Lists = { id: 'one', look: look('Ada'), extensions: offered }
  const theirs: Lists = { id: 'other', look: look('Main'), extensions: [] }
  const first = await open('first', adaptersOf(mine))
  const second = await open('second', adaptersOf(theirs))
  await run(first, second)
  assert.deepEqual([theirs.look.name, await offersTo(second)], ['Ada', offered])

  Object.assign(mine, { id: 'anew', look: look('Main'), extensions: [] })
  await run(first, second)
  assert.deepEqual([mine.look.name, theirs.look.name], ['Ada', 'Ada'])
  assert.deepEqual([await offersTo(first), await offersTo(second)], [offered, offered])
})

test('what could not be written, or was lost, is there again after a restart', async () => {
  const mine: Lists = { id: 'one', look: look('Ada'), extensions: [] }
  const adapters = adaptersOf({ id: 'other', look: look('Main'), extensions: [] })
  const first = await open('first', adaptersOf(mine))
  await run(first, await open('second', adapters))
  const own = join(folder, 'second')
  const restart = (options?: Partial<EngineOptions>) =>
    openTestEngine({ folder: own, clock, server, adapters }, options)

  for (const [index, file] of ['remote.bin', 'shadow-extensions.bin', 'state.json'].entries()) {
    mine.extensions.push(EXTENSIONS[index]!)
    await run(first)
    const full = restart({
      async writeFile(path, content) {
        if (path.endsWith(file)) throw new Error('disk full')
        writeFileSync(path, content)
      },
    })
    const answer = await full.request('sync:syncNow', undefined)
    assert.equal(!answer.ok && answer.error, 'Sync failed: disk full', file)
    const second = restart()
    await run(second)
    assert.deepEqual(await offersTo(second), mine.extensions)
  }
  rmSync(join(own, 'remote.bin'))
  const second = restart()
  await run(second)
  assert.deepEqual(await offersTo(second), mine.extensions)
})

test('a first run that broke off keeps no item that was deleted and forgotten since', async () => {
  const [mine, other] = [items(3), items(0)]
  const first = await open('first', { bookmarks: mapAdapter(mine) })
  await run(first)
  const adapters = { bookmarks: mapAdapter(other) }
  const full = await open('second', adapters, {
    async writeFile(path, content) {
      if (path.endsWith('state.json') && JSON.parse(String(content)).joined.bookmarks)
        throw new Error('disk full')
      writeFileSync(path, content)
    },
  })
  await full.request('sync:syncNow', undefined)
  assert.equal(other.size, 3)

  mine.delete('https://0.example/')
  await run(first, first)
  server.purge(0)
  const second = openTestEngine({ folder: join(folder, 'second'), clock, server, adapters })
  await run(second, first, second)
  assert.deepEqual([...other.keys()], ['https://1.example/', 'https://2.example/'])
  assert.deepEqual(other, mine)
})

test("another computer's bot setup waits for the user", async () => {
  const notices: string[] = []
  const setup = (model: string): PageBotSnapshot => ({
    config: {
      engine: 'api',
      model,
      ollama_model: null,
      knowledge_bases: [{ id: 'main', name: 'Main' }],
      groups: [],
    },
    kbNotes: { main: 'Tea costs 3.' },
  })
  const bots = { first: setup('one'), second: setup('two') }
  const profile: EngineOptions['profile'] = {
    isGuest: false,
    isMain: true,
    name: async () => null,
    isPagebotAvailable: () => true,
    localBot: async () => ({ tokens: { pageTokenGroups: [], siteTokenUrls: [] }, isRunning: false }),
    installedStoreIds: async () => new Set<string>(),
  }
  async function start(name: 'first' | 'second') {
    const tell: EngineOptions['tell'] = (notice, ..._data) => {
      if (notice === 'sync:pagebotPending') notices.push(name)
    }
    const engine = await open(
      name,
      { pagebot: createPagebotAdapter(async () => bots[name]) },
      { profile, tell },
    )
    await engine.request('sync:setTypes', { types: { pagebot: true } })
    return engine
  }
  const waiting = async (engine: SyncEngine) => {
    const { pending } = await engine.request('sync:getPagebotPending', undefined)
    return pending && { m: pending.m, model: pending.summary.model }
  }
  const [first, second] = [await start('first'), await start('second')]
  await run(first, second, first)
  assert.equal((await waiting(second))?.model, 'one')
  assert.equal(await waiting(first), null)

  const { m } = (await waiting(second))!
  const stale = await second.request('sync:resolvePagebot', { action: 'applied', m: m - 1 })
  assert.equal(!stale.ok && stale.error, 'A newer setup arrived. Review it again.')
  clock.pass(1000)
  assert.ok((await second.request('sync:resolvePagebot', { action: 'dismissed', m })).ok)
  await run(first)
  const offered = (await waiting(first))!
  assert.equal(offered.model, 'two')
  bots.first = setup('two')
  assert.ok((await first.request('sync:resolvePagebot', { action: 'applied', m: offered.m })).ok)
  await run(first, second)
  assert.deepEqual([await waiting(first), await waiting(second)], [null, null])

  bots.second = setup('three')
  await run(second, first)
  // An edit of one's own is newer than what waits, which is then no longer offered.
  bots.first = setup('four')
  await run(first, second)
  assert.deepEqual([await waiting(first), (await waiting(second))?.model], [null, 'four'])
  assert.deepEqual(notices, ['second', 'first', 'first', 'second'])

  // A bot that has lost its configuration sends no defaults, and is offered what it had.
  const untouched = { ...setup('default'), kbNotes: {} }
  bots.first = untouched
  await run(first, second)
  assert.equal((await waiting(first))?.model, 'four')
  assert.equal((await waiting(second))?.model, 'four')
})
