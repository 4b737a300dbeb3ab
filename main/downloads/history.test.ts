import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import type { OpenAnswer } from '../../messages/downloads.ts'
import { Download } from '../../platform/services/download.ts'
import { flushStores } from '../util/store.ts'
import { openDownloadHistory, type TrackOptions } from './history.ts'
import { createOpener } from './opening.ts'
import { isRisky, urlOf } from './records.ts'

const idOf = (number: number) => number.toString(16).padStart(16, '0')

function setUp(stored?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-history-'))
  const file = join(folder, 'downloadHistory.json')
  if (stored !== undefined) writeFileSync(file, stored)
  const history = openDownloadHistory(file, () => {})
  const opened: string[] = []
  const note = async (path: string) => void opened.push(basename(path))
  const opener = createOpener(() => history, { openPath: note, showInFolder: note })

  function begin(name: string, options: TrackOptions = { isPersistent: true }) {
    const waiting = join(folder, `${name}.waiting`)
    writeFileSync(waiting, 'new')
    let end!: (failure?: string) => void
    const ended = new Promise<string | undefined>(resolve => {
      end = resolve
    })
    const url = `https://example.com/${name}`
    const download = new Download({ url, name, file: waiting, ended, mime: Promise.resolve(''), stop: end })
    const id = history.track(download, options)
    return { id, download, end, path: join(folder, name) }
  }

  async function complete(name: string, options?: TrackOptions): Promise<string> {
    const { id, download, end, path } = begin(name, options)
    end()
    await download.saveTo(path)
    return id
  }

  return { folder, file, history, opener, opened, begin, complete }
}

test('an address is kept whole only where it can be tried again', () => {
  const long = `https://example.com/${'a'.repeat(2029)}`
  assert.deepEqual(urlOf('HTTPS://example.com/a'), { url: 'HTTPS://example.com/a', retry: true })
  assert.deepEqual(urlOf('data:image/png;base64,secret'), { url: 'data:image/png;base64', retry: false })
  assert.deepEqual(urlOf(long), { url: long.slice(0, 2048), retry: false })
  assert.equal(urlOf('file:///a').retry, false)
})

test('programs are known by the name that the system goes by', () => {
  for (const name of ['setup.EXE', 'setup.exe. ', 'a.tar.sh', 'x.AppImage', 'x.desktop'])
    assert.ok(isRisky(name), name)
  for (const name of ['.exe', 'exe', 'a.exe.txt', '/a.exe/b']) assert.ok(!isRisky(name), name)
})

test('a stored list is read entry by entry, and what ran has failed', async () => {
  const entries = [
    { id: idOf(1), path: '/a/one', state: 'progressing', startedAt: 5.9, total: -1 },
    { id: idOf(1), path: '/a/twice' },
    { id: 'short', path: '/a/bad' },
    { id: idOf(2), path: 7 },
    ...Array.from({ length: 1500 }, (_, index) => ({ id: idOf(index + 3), path: '', state: 'odd' })),
  ]
  const { history, file } = setUp(JSON.stringify({ version: 1, items: entries }))
  const [first, second] = history.list()
  assert.equal(history.list().length, 997)
  assert.deepEqual([first?.name, first?.state, first?.endedAt, first?.total], ['one', 'interrupted', 5, 0])
  assert.deepEqual([second?.name, second?.state], ['download', 'interrupted'])
  await flushStores()
  assert.equal(JSON.parse(readFileSync(file, 'utf8')).items[0].state, 'interrupted')
})

test('a damaged list is kept aside, and a full one loses its oldest entry', async () => {
  for (const text of ['{', '{"items":{}}'])
    assert.ok(readdirSync(setUp(text).folder).some(name => name.includes('damaged')))
  const items = Array.from({ length: 1000 }, (_, index) => ({ id: idOf(index), path: '' }))
  const { history, complete } = setUp(JSON.stringify({ items }))
  const id = await complete('newest')
  assert.deepEqual([history.list()[0]?.id, history.list().at(-1)?.id], [id, idOf(998)])
})

test('a download that fails without a place can be tried again; one that runs stays in the list', async () => {
  const { history, opener, begin } = setUp()
  const failed = begin('failed')
  await failed.download.fail('Broken.')
  assert.equal(history.retryAddress(failed.id).ok, true)
  assert.deepEqual(await opener.show(failed.id), {
    ok: false,
    error: 'This download never got a location on disk.',
  })

  const { id, download, path } = begin('running')
  writeFileSync(path, 'older')
  download.saveTo(path)
  assert.equal(opener.pathToDrag(id), undefined)
  assert.deepEqual(await opener.open(id), { ok: false, error: 'Only finished downloads can be opened.' })
  assert.equal(history.remove(id).ok, false)
  for (const since of [-1, Number.POSITIVE_INFINITY, '0'])
    assert.equal(history.clearSince(since as number).ok, false)
  assert.deepEqual(history.clearSince(Date.now() + 1000), { ok: true, removed: 0 })
  assert.deepEqual(history.clearSince(0), { ok: true, removed: 1 })

  await download.cancel()
  assert.deepEqual([history.list()[0]?.state, readFileSync(path, 'utf8')], ['cancelled', 'older'])
  assert.equal(existsSync(`${path}.waiting`), false)
  assert.equal(history.cancel(id).ok, false)
})

test('a token opens one program, once, within a minute', async ({ mock }) => {
  mock.timers.enable({ apis: ['Date'] })
  const { opener, opened, complete } = setUp()
  const id = await complete('setup.exe', { isPersistent: false })
  const other = await complete('other.sh')
  const tokenIn = (answer: OpenAnswer) => ('token' in answer ? answer.token : assert.fail('It did not ask'))

  const forOther = tokenIn(await opener.open(other))
  const late = tokenIn(await opener.open(id, forOther))
  tokenIn(await opener.open(other, forOther))
  mock.timers.tick(60_001)
  const good = tokenIn(await opener.open(id, late))
  assert.deepEqual(await opener.open(id, 'x'), { ok: false, error: 'bad token' })
  assert.deepEqual(opened, [])
  assert.deepEqual(await opener.open(id, good), { ok: true })
  tokenIn(await opener.open(id, good))
  assert.deepEqual(opened, ['setup.exe'])
})

test('a deleted file is noticed at the first try, and its folder opens in its place', async () => {
  const { folder, history, opener, opened, complete } = setUp()
  const id = await complete('notes.txt')
  assert.equal(history.list()[0]?.exists, true)
  rmSync(join(folder, 'notes.txt'))
  assert.deepEqual(await opener.open(id), {
    ok: false,
    error: 'The file was moved or deleted.',
    missing: true,
  })
  assert.equal(history.list()[0]?.exists, false)
  assert.deepEqual([await opener.show(id), opened], [{ ok: true, folder: true }, [basename(folder)]])
})
