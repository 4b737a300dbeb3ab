import assert from 'node:assert/strict'
import fs, { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import Sqlite from 'better-sqlite3'
import type { ImportOptions } from '../../messages/browserImport.ts'
import { detect, publicList } from './profiles.ts'
import { readProfile } from './readProfile.ts'

const DAY = 24 * 60 * 60 * 1000
const now = Date.UTC(2025, 5, 1)
const webkit = (ms: number) => String((BigInt(ms) + 11_644_473_600_000n) * 1000n)

let home: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'corvella-readers-'))
  process.env.CORVELLA_TEST_BROWSER_ROOTS = home
})

afterEach(() => {
  delete process.env.CORVELLA_TEST_BROWSER_ROOTS
  rmSync(home, { recursive: true, force: true })
})

function write(name: string, content: unknown): string {
  const file = join(home, name)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  return file
}

function makeDatabase(name: string, schema: string, rows: Record<string, unknown[][]>): Sqlite.Database {
  const database = new Sqlite(write(name, ''))
  database.exec(schema)
  for (const [table, values] of Object.entries(rows)) {
    for (const row of values) {
      database.prepare(`INSERT INTO ${table} VALUES (${row.map(() => '?')})`).run(row)
    }
  }
  return database
}

const chromiumHistory = (
  folder: string,
  ...rows: [url: string, title: string, visits: number, ms: number][]
) =>
  makeDatabase(
    `${folder}/History`,
    'CREATE TABLE urls (url, title, visit_count INTEGER, last_visit_time INTEGER, hidden INTEGER)',
    { urls: rows.map(([url, title, visits, ms]) => [url, title, visits, BigInt(webkit(ms)), 0]) },
  )

const link = (url: string, name = url) => ({ type: 'url', url, name, date_added: webkit(now - DAY) })
const folder = (name: string, ...children: object[]) => ({ type: 'folder', name, children })

const read = (wanted: Partial<ImportOptions> = {}) => {
  const [browser] = detect()
  const options = {
    browser: browser!.id,
    profile: browser!.profiles[0]!.key,
    bookmarks: true,
    history: '90d',
  }
  return readProfile({ ...options, ...wanted } as ImportOptions, now)
}

const CHROME = 'Local/Google/Chrome/User Data'

test('profiles are found by the names that the user gave them', () => {
  const isNamed = (name: string) => ({ name })
  write(`${CHROME}/Local State`, {
    profile: {
      info_cache: {
        Default: isNamed(' Work '),
        'Profile 1': isNamed(' '),
        '../Escape': isNamed('outside'),
        '..': isNamed('above'),
        Empty: isNamed('without files'),
      },
    },
  })
  for (const name of ['Default', 'Profile 1', '../Escape', 'Empty/Deeper'])
    write(`${CHROME}/${name}/Bookmarks`, {})
  write('Roaming/Opera Software/Opera Stable/Bookmarks', {})
  write('Local/Vivaldi/User Data/Local State', 'broken')
  write(
    'Roaming/Mozilla/Firefox/profiles.ini',
    `[General]\r\nVersion=2\r\n[Profile0]\r\nName=default\r\nIsRelative=1\r\nPath=Profiles/a.default\r\n
[Profile1]\nName=twice\nPath=Profiles/a.default\n[Profile2]\nPath=../../../Escape\n
[Profile3]\nIsRelative=0\nPath=${home}/Elsewhere\n; Path=comment\n[Profile4]\nPath=Profiles/missing`,
  )
  for (const name of ['Roaming/Mozilla/Firefox/Profiles/a.default', 'Escape', 'Elsewhere']) {
    write(`${name}/places.sqlite`, '')
  }

  const found = publicList(detect())
  assert.deepEqual(
    found.map(({ id, profiles }) => [id, ...profiles.map(({ name }) => name)]),
    [
      ['chrome', 'Work', 'Profile 1'],
      ['opera', 'Default'],
      ['firefox', 'default'],
    ],
  )
  assert.deepEqual(found[0]!.profiles[0]!.has, { bookmarks: true, history: false })
  assert.deepEqual(publicList(detect()), found)
  assert.doesNotMatch(JSON.stringify(found), /corvella-readers/)
})

test('folders become tags, and bookmarks and visits of an address one item', () => {
  write(`${CHROME}/Default/Bookmarks`, {
    roots: {
      bookmark_bar: folder(
        'Bookmarks bar',
        link('https://a.example/', 'A\n page'),
        folder('Work', folder('Project  A', link('https://a.example/'), link('javascript:alert(1)'))),
      ),
      other: folder('Other', link('file:///notes.txt'), link(`https://long.example/${'x'.repeat(5000)}`)),
      sync_transaction_version: '1',
    },
  })
  chromiumHistory(
    `${CHROME}/Default`,
    ['https://a.example/', 'A', 0, now - 50 * DAY],
    ['https://b.example/', 'B', 2_000_000, now - DAY],
    ['https://old.example/', 'old', 1, now - 50 * DAY],
    ['https://older.example/', 'older', 1, now - 91 * DAY],
    ['chrome://settings/', 'settings', 1, now],
  ).close()

  const { items, result } = read()
  const added = now - DAY
  assert.deepEqual(items, [
    {
      url: 'https://a.example/',
      title: 'A  page',
      bookmark: true,
      tags: ['Work', 'Project-A'],
      added,
      visits: 1,
      last: now - 50 * DAY,
    },
    {
      url: 'file:///notes.txt',
      title: 'file:///notes.txt',
      bookmark: true,
      tags: [],
      added,
      visits: 0,
      last: 0,
    },
    {
      url: 'https://b.example/',
      title: 'B',
      bookmark: false,
      tags: [],
      added: 0,
      visits: 1_000_000,
      last: added,
    },
  ])
  assert.deepEqual(result, {
    browser: 'Google Chrome',
    profile: 'Default',
    bookmarks: { read: 3, unique: 2, added: 0, existing: 0 },
    history: { read: 3, added: 0, existing: 0, skippedOld: 1, range: '90d' },
    errors: [],
  })
  assert.equal(read({ history: 'all' }).result.history?.skippedOld, 2)
})

test('the tags of Firefox join the folders', () => {
  const us = (ms: number) => BigInt(ms) * 1000n
  const row = (id: number, type: number, fk: number | null, parent: number, title: string, guid = '') => [
    id,
    type,
    fk,
    parent,
    title,
    type === 1 ? us(now) : null,
    guid,
  ]
  const firefox = 'Roaming/Mozilla/Firefox'
  write(`${firefox}/profiles.ini`, '[Profile0]\nName=me\nPath=me')
  makeDatabase(
    `${firefox}/me/places.sqlite`,
    `CREATE TABLE moz_bookmarks (id, type, fk, parent, title, dateAdded, guid);
    CREATE TABLE moz_places (id, url, title, visit_count, last_visit_date, hidden);`,
    {
      moz_places: [
        [1, 'https://a.example/', 'A', 3, us(now - DAY), 0],
        [2, 'https://tagged.example/', 'only tagged', 0, null, 0],
      ],
      moz_bookmarks: [
        row(1, 2, null, 0, '', 'root________'),
        row(2, 2, null, 1, 'toolbar', 'toolbar_____'),
        row(3, 2, null, 1, 'tags', 'tags________'),
        row(4, 2, null, 2, 'Projects'),
        row(5, 2, null, 3, 'work'),
        row(6, 1, 1, 4, ''),
        row(7, 1, 1, 5, ''),
        row(8, 1, 2, 5, ''),
      ],
    },
  ).close()
  const { items, result } = read()
  assert.deepEqual(result.errors, [])
  assert.deepEqual(items, [
    {
      url: 'https://a.example/',
      title: 'A',
      bookmark: true,
      tags: ['Projects', 'work'],
      added: now,
      visits: 3,
      last: now - DAY,
    },
  ])
})

test('what the other browser has not yet written into its database is read too', () => {
  write(`${CHROME}/Default/Bookmarks`, { roots: {} })
  const history = chromiumHistory(`${CHROME}/Default`)
  history.pragma('journal_mode = WAL')
  const add = history.prepare('INSERT INTO urls VALUES (?, ?, 1, ?, 0)')
  add.run('https://new.example/', 'new', BigInt(webkit(now)))
  assert.deepEqual(
    read().items.map(({ url }) => url),
    ['https://new.example/'],
  )
  history.close()
})

test('a history that cannot be read leaves the bookmarks', () => {
  write(`${CHROME}/Default/Bookmarks`, { roots: { other: folder('', link('https://a.example/')) } })
  write(`${CHROME}/Default/History`, 'This is no database, but long enough to be taken for one.'.repeat(20))
  const copies = () => readdirSync(tmpdir()).filter(name => name.startsWith('corvella-import-'))
  const before = copies()
  const fails = (error: string) => {
    const { items, result } = read()
    assert.deepEqual([items.length, result.history, result.errors], [1, null, [error]])
  }
  fails('History: History could not be read (file is not a database).')

  // Tests run as the administrator too, who may read everything.
  const { copyFileSync } = fs
  fs.copyFileSync = () => {
    throw Object.assign(new Error('refused'), { code: 'EACCES' })
  }
  syncBuiltinESMExports()
  try {
    fails('History: Google Chrome is using its files. Close Google Chrome and try again.')
  } finally {
    fs.copyFileSync = copyFileSync
    syncBuiltinESMExports()
  }
  assert.deepEqual(copies(), before)
})
