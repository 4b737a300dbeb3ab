import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Json } from '../../../messages/define.ts'
import type { PlaceSnapshot, PlacesSyncChange } from '../../../messages/places/places.ts'
import type { SyncContext } from '../context.ts'
import { type ApplyError, DAY, type PulledChange, type RunContext } from '../records.ts'
import { freshRemote, freshState } from '../state.ts'
import { plaintextBytes } from '../values.ts'
import { createExtensionsAdapter } from './extensions.ts'
import { createPlacesAdapters, type PlacesService } from './places.ts'
import { createProfileAdapter } from './profile.ts'
import { createSettingsAdapters } from './settings.ts'
import { createTabsAdapter } from './tabs.ts'

const now = Date.UTC(2026, 0, 1)
const deviceId = 'a'.repeat(32)

function aRun(): RunContext {
  const sync = {
    clock: { now: () => now, after: () => () => {} },
    runtime: { counts: { pushed: 0, pulled: 0, skipped: 0, tooLarge: 0 } },
    state: { ...freshState(), deviceId, deviceName: 'This one' },
    remote: freshRemote(),
    tell() {},
  }
  return { sync: sync as unknown as SyncContext, signal: new AbortController().signal }
}

const pulled = (k: string, v?: unknown, local?: unknown): PulledChange => ({
  k,
  v,
  deleted: v === undefined,
  m: now,
  local,
})

const session = { id: 'one', changes: 1 }

function placesWith(places: PlaceSnapshot[], apply: (changes: PlacesSyncChange[]) => string | undefined) {
  const request = (async (action: string, fields: { changes: PlacesSyncChange[] }) => {
    if (action === 'syncSnapshot') return { places, sessions: [session] }
    const error = apply(fields.changes)
    return error ? { error } : { applied: fields.changes.length, skipped: [], keptTitles: {}, session }
  }) as PlacesService['request']
  return createPlacesAdapters({ request, tellChange() {} })
}

const aPlace = (url: string, lastVisit: number): PlaceSnapshot => ({
  url,
  title: '',
  lastVisit,
  visitCount: 1,
  isBookmarked: false,
  tags: [],
})

test('of a long history only the latest pages are sent, and all count as here', async () => {
  const places = Array.from({ length: 20_001 }, (_, age) => aPlace(`https://a.example/${age}`, now - age))
  const old = aPlace('https://old.example/', now - 43 * DAY)
  const { history } = placesWith([...places, old], () => undefined)
  const { L, pushable } = (await history.snapshot(aRun()))!
  assert.deepEqual([L.size, pushable!.size], [20_001, 20_000])
  assert.ok(!pushable!.has('https://a.example/20000'))
})

test('when the history fails half-way, the merge learns what was written', async () => {
  const sizes: number[] = []
  const { history } = placesWith([], changes => {
    sizes.push(changes.length)
    return sizes.length === 2 ? 'disk full' : undefined
  })
  const run = aRun()
  await history.snapshot(run)
  const value = { title: '', lastVisit: now, visitCount: 1 }
  const changes = Array.from({ length: 1200 }, (_, index) => pulled(`https://a.example/${index}`, value))
  const old = pulled('https://old.example/', { ...value, lastVisit: now - 43 * DAY })
  await assert.rejects(history.apply([old, ...changes], run), (error: ApplyError) => {
    assert.equal(error.message, 'history update failed: disk full')
    assert.equal(error.result.written.size, 501)
    assert.deepEqual(error.result.written.get(old.k), { seen: false })
    return true
  })
  assert.deepEqual(sizes, [500, 500])
})

test('settings keep what the other computer does not know, and what the user sets meanwhile', async () => {
  const stored = new Map<string, Json>([
    ['filtering', { blockingLevel: 1, exceptionDomains: ['a.example'] }],
    ['pdfDayTheme', 'new'],
    ['darkMode', true],
  ])
  const { settings } = createSettingsAdapters({
    get: key => stored.get(key),
    set: (key, value) => void stored.set(key, value),
  })
  const run = aRun()
  const { L } = (await settings.snapshot(run))!
  assert.deepEqual([L.has('darkMode'), run.sync.runtime.counts.skipped], [false, 1])

  const merged = { blockingLevel: 2, exceptionDomains: ['a.example'] }
  const { written } = await settings.apply(
    [
      pulled('filtering', { blockingLevel: 2 }, L.get('filtering')),
      pulled('pdfDayTheme', 'theirs', 'old'),
      pulled('corvStyle', 'paper'),
      pulled('darkMode'),
    ],
    run,
  )
  assert.deepEqual(written.get('filtering'), { seen: true, readback: merged })
  assert.deepEqual(
    ['filtering', 'pdfDayTheme', 'corvStyle', 'darkMode'].map(key => stored.get(key)),
    [merged, 'new', 'paper', true],
  )
  assert.ok(!written.has('pdfDayTheme'))
})

test('tiles and a look that the user changes meanwhile stay', async () => {
  const tile = (name: string) => ({ name, url: 'https://a.example/', icon: null })
  const look = (name: string) => ({ name, color: '#000000', avatar: null })
  const stored = new Map<string, Json>([['ntpShortcuts', [tile('New')]]])
  const { shortcuts } = createSettingsAdapters({
    get: key => stored.get(key),
    set: (key, value) => void stored.set(key, value),
  })
  const profile = createProfileAdapter({
    getLook: async () => look('New'),
    setLook: () => Promise.reject(new Error('The look was replaced')),
    listedSince: async () => 'once',
  })
  const tiles = pulled('list', { items: [tile('Theirs')] }, { items: [tile('Old')] })
  assert.equal((await shortcuts.apply([tiles], aRun())).written.size, 0)
  assert.deepEqual(stored.get('ntpShortcuts'), [tile('New')])
  const changed = pulled('look', look('Theirs'), look('Old'))
  assert.equal((await profile.apply([changed], aRun())).written.size, 0)
})

test('open tabs are cut to what one item holds, from the end', async () => {
  const tab = { url: `https://a.example/${'x'.repeat(1900)}`, title: '' }
  const tasks = [20, 20].map(count => ({ name: null, tabs: Array(count).fill(tab) }))
  const { snapshot } = createTabsAdapter({ ask: async () => ({ tasks }), phoneLink: () => null })
  const record = (await snapshot(aRun()))!.L.get(deviceId) as { tasks: { tabs: unknown[] }[] }
  assert.deepEqual(
    record.tasks.map(({ tabs }) => tabs.length),
    [20, 10],
  )
  assert.ok(plaintextBytes(deviceId, record, now) <= 60_000)
})

test('extensions of other computers are offered, never installed or removed', async () => {
  const [here, there] = ['a'.repeat(32), 'b'.repeat(32)]
  const adapter = createExtensionsAdapter({
    list: async () => [
      { id: here, name: 'Here', source: 'webstore' },
      { id: 'c'.repeat(32), name: 'Own', source: 'unpacked' },
    ],
    listId: () => 'one',
  })
  const run = aRun()
  assert.deepEqual([...(await adapter.snapshot(run))!.L.keys()], [here])
  const { written } = await adapter.apply([pulled(here, { name: 'H' }), pulled(there, { name: 'T' })], run)
  assert.deepEqual([written.get(here), written.get(there)], [{ seen: true }, { seen: false }])
  assert.deepEqual(run.sync.remote.extOffers, { [there]: { m: now, name: 'T' } })
  await adapter.apply([pulled(there)], run)
  assert.deepEqual(run.sync.remote.extOffers, {})
})
