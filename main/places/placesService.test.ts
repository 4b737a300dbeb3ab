import assert from 'node:assert/strict'
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, mock, test } from 'node:test'
import Sqlite from 'better-sqlite3'
import type { Place, PlaceFields, PlacesSession } from '../../messages/places/places.ts'
import { createPlacesService, type PlacesService } from './placesService.ts'

const DAY = 24 * 60 * 60 * 1000
const start = Date.UTC(2025, 5, 1)

let folder: string
let file: string
let service: PlacesService
let changes: number
let damaged: string[]

function open(): void {
  service = createPlacesService(file, { onChange: () => changes++, onDamage: aside => damaged.push(aside) })
}

beforeEach(() => {
  mock.timers.enable({ apis: ['Date'], now: start })
  mock.method(console, 'error', () => {})
  folder = mkdtempSync(join(tmpdir(), 'places-'))
  file = join(folder, 'browsingData2.sqlite')
  changes = 0
  damaged = []
  open()
})

afterEach(() => {
  service.close()
  mock.timers.reset()
  mock.restoreAll()
  rmSync(folder, { recursive: true })
})

const update = (url: string, fields: PlaceFields = {}, isNewVisit = false) =>
  service.handleRequest({ action: 'updatePlace', pageData: { url, ...fields }, flags: { isNewVisit } })
const visit = (url: string, fields?: PlaceFields) => update(url, fields, true)
const get = (url: string): Place | null => service.handleRequest({ action: 'getPlace', pageData: { url } })
const urls = (): string[] =>
  service
    .handleRequest({ action: 'getAllPlaces' })
    .map(({ url }) => url)
    .sort()
const sessions = () => service.handleRequest({ action: 'syncSnapshot', from: 0 }).sessions
const textSearch = (text: string) => service.handleRequest({ action: 'searchPlacesFullText', text })

function reopen(): void {
  service.close()
  open()
}

test('a visit is counted and kept, with its text, over a restart', async () => {
  assert.equal(visit('https://a.example/', { extractedText: 'Nothing but lighthouses' }), null)
  mock.timers.setTime(start + DAY)
  visit('https://a.example/', { title: 'A', extractedText: 'Nothing but windmills' })
  update('https://a.example', { tags: ['to  read', ''], isBookmarked: true, title: 'Other' })

  for (const _ of ['before', 'after']) {
    const { id, ...place } = get('https://a.example/')!
    assert.deepEqual(place, {
      url: 'https://a.example/',
      title: 'A',
      visitCount: 2,
      lastVisit: start + DAY,
      isBookmarked: false,
      tags: [],
    })
    const bookmark = get('https://a.example')!
    assert.deepEqual([bookmark.visitCount, bookmark.tags], [0, ['to--read']])
    assert.deepEqual(
      (await textSearch('windmill')).map(found => found.id),
      [id],
    )
    assert.deepEqual(await textSearch('lighthouse'), [])
    reopen()
  }
})

test('a place without a title is named by its address', () => {
  visit('https://a.example/')
  assert.equal(get('https://a.example/')!.title, 'https://a.example/')
})

test("a visit never takes a bookmark's own name", () => {
  const url = 'https://a.example/'
  visit(url, { title: 'Page title' })
  update(url, { isBookmarked: true, title: 'My name' })
  visit(url, { title: 'Page title' })
  const nameLate = (url: string) =>
    service.handleRequest({
      action: 'updatePlace',
      pageData: { url, title: 'Late title' },
      flags: { isLateTitle: true },
    })
  nameLate(url)
  assert.equal(get(url)!.title, 'My name')
  nameLate('https://deleted.example/')
  assert.equal(get('https://deleted.example/'), null)
  update(url, { title: url })
  visit(url, { title: 'Page title' })
  assert.equal(get(url)!.title, 'Page title')
})

test('a change that cannot be stored is answered as failed and leaves nothing behind', () => {
  visit('https://a.example/', { title: 'A' })
  const answer = update('https://a.example/', { title: 'B', lastVisit: null as unknown as number })
  assert.match(answer!.error, /NOT NULL/)
  assert.equal(get('https://a.example/')!.title, 'A')

  service.close()
  const database = new Sqlite(file)
  database.exec(`
    CREATE TRIGGER refuseDelete BEFORE DELETE ON places BEGIN SELECT RAISE (ABORT, 'refused'); END;
    CREATE TRIGGER refuseInsert BEFORE INSERT ON places WHEN new.title = 'refuse'
      BEGIN SELECT RAISE (ABORT, 'refused'); END`)
  database.close()
  open()
  const pageData = { url: 'https://a.example/' }
  assert.deepEqual(service.handleRequest({ action: 'deleteHistory', pageData }), { error: 'refused' })
  assert.equal(service.handleRequest({ action: 'deleteHistorySince', since: 0 }), -1)
  const changes = ['accept', 'refuse'].map(title => ({ url: `https://${title}.example/`, fields: { title } }))
  const session = sessions().at(-1)!.id
  assert.deepEqual(service.handleRequest({ action: 'syncApply', changes, session }), { error: 'refused' })
  assert.deepEqual(urls(), ['https://a.example/'])
  reopen()
  assert.deepEqual(urls(), ['https://a.example/'])
})

test('clearing removes what was visited since a time, but no bookmark', async () => {
  const fill = () => {
    for (const [index, day] of [1, 2, 3].entries()) {
      mock.timers.setTime(start + day * DAY)
      visit(`https://${index}.example/`, { extractedText: 'lighthouse' })
    }
    update('https://marked.example/', { isBookmarked: true, extractedText: 'lighthouse' })
  }
  const cases: [since: number | undefined, deleted: number][] = [
    [start + 2 * DAY, 2],
    [0, 3],
    [-1, 3],
    [undefined, 3],
    ['yesterday' as unknown as number, 3],
  ]
  for (const [since, deleted] of cases) {
    fill()
    assert.equal(service.handleRequest({ action: 'deleteHistorySince', since }), deleted, String(since))
    assert.equal(urls().length, 4 - deleted)
    assert.equal((await textSearch('lighthouse')).length, 4 - deleted)
  }
  fill()
  service.handleRequest({ action: 'deleteAllHistory' })
  reopen()
  assert.deepEqual(urls(), ['https://marked.example/'])
})

test('clearing everything takes the texts out of the file', () => {
  const noise = () => Array.from({ length: 5000 }, () => Math.random().toString(36)).join(' ')
  for (let index = 0; index < 40; index++) visit(`https://${index}.example/`, { extractedText: noise() })
  service.handleRequest({ action: 'deleteAllHistory' })
  const sizes = readdirSync(folder).map(name => statSync(join(folder, name)).size)
  assert.ok(Math.max(...sizes) < 100_000, `left: ${sizes}`)
})

test('deleting a place also removes a bookmark, and leaves neither its address nor its words in the file', () => {
  update('https://a.example/', { isBookmarked: true, tags: ['x'] })
  visit('https://a.example/', { extractedText: 'influenza' })
  service.handleRequest({ action: 'deleteHistory', pageData: { url: 'https://a.example/' } })
  reopen()
  assert.deepEqual(urls(), [])
  for (const secret of ['a.example', 'nfluenz']) assert.ok(!readFileSync(file).includes(secret), secret)
})

test('clearing the last hour leaves no word of its pages in the file', () => {
  visit('https://old.example/', { extractedText: 'weather' })
  mock.timers.setTime(start + DAY)
  visit('https://new.example/', { extractedText: 'influenza' })
  service.handleRequest({ action: 'deleteHistorySince', since: start + 1 })
  reopen()
  assert.deepEqual(urls(), ['https://old.example/'])
  assert.ok(!readFileSync(file).includes('nfluenz'))
})

test('six weeks after the latest visit a place is forgotten, a bookmark never', () => {
  visit('https://old.example/')
  update('https://marked.example/', { isBookmarked: true })
  mock.timers.setTime(start + 2 * DAY)
  visit('https://newer.example/')
  mock.timers.setTime(start + 43 * DAY)
  service.cleanupHistoryDatabase()
  assert.deepEqual(urls(), ['https://marked.example/', 'https://newer.example/'])
})

test('suggests what was visited within a week, best first', () => {
  visit('https://old.example/')
  mock.timers.setTime(start + 7 * DAY)
  visit('https://often.example/')
  visit('https://often.example/')
  visit('https://once.example/')
  assert.deepEqual(
    service.handleRequest({ action: 'getPlaceSuggestions' }).map(({ url }) => url),
    ['https://often.example/', 'https://once.example/'],
  )
})

test('names the sites that only the history knows', () => {
  const visited = [
    'http://wiki/a',
    'http://wiki/b',
    'https://wiki:8443/',
    'http://jira.corp/?q=http://x',
    'file:///a',
  ]
  for (const url of [...visited, 'https://www.example.com/', 'https://a.co.uk/']) visit(url)
  assert.deepEqual(service.handleRequest({ action: 'getIntranetSites' }).sort(), [
    'http://jira.corp',
    'http://wiki',
    'https://wiki:8443',
  ])
})

test('a file that is no database is set aside, and the history goes on', () => {
  service.close()
  const garbage = openSync(file, 'w')
  writeSync(garbage, 'not a database, and long enough to be taken for the head of one'.repeat(100))
  closeSync(garbage)
  open()
  assert.equal(damaged.length, 1)
  assert.match(damaged[0]!, /browsingData2\.damaged-2025-06-01T00-00-00\.sqlite$/)
  assert.ok(existsSync(damaged[0]!))
  visit('https://a.example/')
  reopen()
  assert.deepEqual(urls(), ['https://a.example/'])
  assert.equal(damaged.length, 1)
})

test('sync can tell that a database was put back from an old copy', () => {
  const knows = ({ id, changes }: PlacesSession) =>
    sessions().some(session => session.id === id && session.changes >= changes)
  visit('https://a.example/')
  const early = sessions().at(-1)!
  service.close()
  const copy = `${file}.copy`
  copyFileSync(file, copy)
  open()
  visit('https://b.example/')
  const late = sessions().at(-1)!
  reopen()
  assert.ok(knows(early) && knows(late))

  service.close()
  copyFileSync(copy, file)
  open()
  for (let index = 0; index < 5; index++) visit('https://c.example/')
  assert.ok(knows(early) && !knows(late))
  assert.deepEqual(service.handleRequest({ action: 'syncApply', changes: [], session: late.id }), {
    error: 'the history was opened anew',
  })
})

test('a database from before there were sessions goes on', () => {
  visit('https://a.example/')
  service.close()
  const database = new Sqlite(file)
  database.exec('DROP TABLE sessions; PRAGMA user_version = 1')
  database.close()
  open()
  assert.deepEqual([urls(), sessions().length, damaged], [['https://a.example/'], 1, []])
})

/** Overwrites the last page of a table's rows, as a failing disk would. */
function damage(table: string): void {
  service.close()
  const database = new Sqlite(file)
  const pages = database
    .prepare(`SELECT max(pageno) FROM dbstat WHERE name = ? AND pagetype = 'leaf'`)
    .pluck()
  const page = pages.get(table) as number
  const size = database.pragma('page_size', { simple: true }) as number
  database.close()
  const handle = openSync(file, 'r+')
  writeSync(handle, Buffer.alloc(size, 0xff), 0, size, (page - 1) * size)
  closeSync(handle)
  open()
}

test('damage in the list costs only what cannot be read any more', () => {
  for (let index = 0; index < 200; index++) visit(`https://${index}.example/`, { title: 'Title '.repeat(10) })
  damage('places')
  assert.equal(damaged.length, 1)
  assert.ok(urls().length > 100 && urls().length < 200, `left: ${urls().length}`)
  const left = urls()
  reopen()
  assert.deepEqual(urls(), left)
})

test('damage that shows only later costs the texts, not the places', async () => {
  visit('https://a.example/', { extractedText: 'lighthouse' })
  update('https://b.example/', { isBookmarked: true, tags: ['sea'], title: 'B' })
  const bookmark = get('https://b.example/')
  damage('page_text')
  assert.equal(damaged.length, 0)

  assert.equal(visit('https://a.example/', { extractedText: 'windmill' }), null)
  assert.equal(damaged.length, 1)
  reopen()
  assert.deepEqual(get('https://b.example/'), bookmark)
  assert.equal(get('https://a.example/')!.visitCount, 2)
  assert.equal((await textSearch('windmill')).length, 1)
})

test('the beginning of a tag finds its bookmarks, in the same case', () => {
  update('https://a.example/', { isBookmarked: true, tags: ['work', 'Tea'] })
  const cases: [tags: string[], count: number][] = [
    [[], 1],
    [['wo', 'Tea'], 1],
    [['wo', 'tea'], 0],
  ]
  for (const [tags, count] of cases) {
    const found = service.handleRequest({ action: 'searchPlaces', text: '', options: { tags } })
    assert.equal(found.length, count, tags.join())
  }
})

test('a search through the texts lets other requests pass, and forgets what they delete', async () => {
  for (const name of ['a', 'b']) visit(`https://${name}.example/`, { extractedText: 'lighthouse' })
  const searching = textSearch('lighthouse')
  service.handleRequest({ action: 'deleteHistory', pageData: { url: 'https://a.example/' } })
  assert.deepEqual(
    (await searching).map(({ url }) => url),
    ['https://b.example/'],
  )
})
