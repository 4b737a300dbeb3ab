import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { type InstalledApp, openAppStore } from './store.ts'

const SITE = 'https://site.example'

function folderWith(text?: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-apps-'))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
  if (text !== undefined) writeFileSync(join(folder, 'installedApps.json'), text)
  return folder
}

const id = (number: number) => String(number).padStart(16, '0')
const entry = (number: number, more: object = {}) => ({
  id: id(number),
  name: `App ${number}`,
  startUrl: `${SITE}/app/start`,
  scope: `${SITE}/app/`,
  ...more,
})
const openWith = (...apps: object[]) => openAppStore(folderWith(JSON.stringify({ version: 1, apps })))

test('of stored apps only sound ones are taken, with what is sound in them', () => {
  const store = openWith(
    entry(1, {
      name: `  M\u202ey\n${'x'.repeat(80)}`,
      themeColor: '#ABCDEF',
      backgroundColor: 'red',
      shortcuts: ['a.lnk', 'b.exe', 'c.LNK', 5, 'd.lnk', 'e.lnk', 'f.lnk'],
      bounds: { x: 1.4, y: 2, width: 800, height: 600 },
    }),
    entry(1, { name: 'Twin' }),
    entry(2, { name: ' \u0007\u2028 ' }),
    entry(3, { startUrl: `${SITE}/elsewhere` }),
    entry(4, { scope: 'file:///' }),
    { ...entry(5), id: 'ABCDEF0123456789' },
    entry(6, { bounds: { x: 1, y: 2, height: 600 }, icon: true }),
  )
  const [first, second, ...more] = store.list()
  assert.equal(more.length, 0)
  assert.equal(first?.name, `My ${'x'.repeat(57)}`)
  assert.deepEqual([first.themeColor, first.backgroundColor, first.display], ['#abcdef', null, 'standalone'])
  assert.deepEqual(first.shortcuts, ['a.lnk', 'c.LNK', 'd.lnk', 'e.lnk'])
  assert.deepEqual(first.bounds, { x: 1, y: 2, width: 800, height: 600, maximized: false })
  assert.deepEqual([second?.id, second?.bounds], [id(6), null])
  // The file of its picture is gone.
  assert.equal(store.publicEntry(second!, false).icon, null)
})

test('an address belongs to the innermost app that holds it', () => {
  const store = openWith(
    entry(1),
    entry(2, { startUrl: `${SITE}/app/admin/`, scope: `${SITE}/app/admin/` }),
    entry(3, { startUrl: `${SITE}/mail`, scope: `${SITE}/mail` }),
  )
  const cases = {
    [`${SITE}/app/admin/users?x=1`]: id(2),
    [`${SITE}/app/other/`]: id(1),
    [`${SITE}/mailbox#top`]: id(3),
    [`${SITE}/`]: undefined,
    'http://site.example/app/': undefined,
    'https://site.example:8443/app/': undefined,
    'https://site.example.evil/app/': undefined,
  }
  for (const [address, expected] of Object.entries(cases))
    assert.equal(store.appForUrl(address)?.id, expected, address)
})

test('a damaged list is kept aside and the browser goes on without it', async () => {
  const folder = folderWith('{"version": 1, "apps": [')
  const store = openAppStore(folder)
  assert.deepEqual(store.list(), [])
  await store.add(entry(1) as InstalledApp, async () => {})
  const aside = readdirSync(folder).find(name => name.startsWith('installedApps-damaged-'))
  assert.equal(readFileSync(join(folder, aside!), 'utf8'), '{"version": 1, "apps": [')
  assert.equal(JSON.parse(readFileSync(join(folder, 'installedApps.json'), 'utf8')).apps[0].id, id(1))
})

test('an app that can not be written is not there, and one that can not be removed stays', async () => {
  const folder = folderWith(JSON.stringify({ version: 1, apps: [entry(1), entry(2)] }))
  const store = openAppStore(folder)
  const file = join(folder, 'installedApps.json')
  rmSync(file)
  mkdirSync(file)
  await assert.rejects(store.add(entry(3) as InstalledApp, async () => {}))
  await assert.rejects(store.remove(store.find(id(1))!))
  const failing = async () => {
    throw new Error('No room for the icon')
  }
  await assert.rejects(store.add(entry(4) as InstalledApp, failing), /No room/)
  assert.deepEqual(
    store.list().map(app => app.id),
    [id(1), id(2)],
  )
  assert.ok(existsSync(file))
})
