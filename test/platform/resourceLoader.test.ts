import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { createResourceLoader, type ResourceLoader } from '../../platform/services/resourceLoader.ts'
import { type Layer, startLayer } from '../support/layer.ts'
import { listen } from '../support/listen.ts'

const LIMITS = { size: 10_000_000, time: 30_000 }
const LARGE = randomBytes(5_000_000)
const MOVED: Record<string, string> = { '/first': '/second', '/second': '/text', '/loop': '/loop' }

const asked: string[] = []
let count = 0
const server = createServer(({ url = '', headers }, response) => {
  asked.push(headers.cookie ? `${url} with a cookie` : url)
  if (MOVED[url]) response.writeHead(302, { Location: MOVED[url] }).end()
  else if (url === '/text')
    response.writeHead(200, { 'Content-Type': 'Text/Plain; charset=utf-8', 'Set-Cookie': 'a=1' }).end('words')
  else if (url === '/large') response.end(LARGE)
  else if (url === '/count') response.writeHead(200, { 'Cache-Control': 'max-age=600' }).end(String(++count))
  else if (url === '/stalls') response.write('half')
  else if (url === '/breaks') response.destroy()
  else if (url === '/halves')
    response.writeHead(200, { 'Content-Length': 9 }).write('half', () => response.destroy())
  else response.writeHead(404).end('missing')
})
const { port, close } = await listen(server)
const site = `http://127.0.0.1:${port}`

let layer: Layer
let load: ResourceLoader

before(async () => {
  layer = await startLayer({ page: () => '' })
  load = createResourceLoader(layer.engine, mkdtempSync(join(tmpdir(), 'corvella-loader-')))
})

after(async () => {
  await layer.close()
  close()
})

test('an answer tells its status and its way, and leaves no cookie', async () => {
  assert.deepEqual(await load(`${site}/first`, LIMITS), {
    status: 200,
    url: `${site}/text`,
    hops: [`${site}/first`, `${site}/second`],
    type: 'text/plain',
    body: Buffer.from('words'),
  })
  assert.equal((await load(`${site}/gone`, LIMITS)).status, 404)
  assert.deepEqual(asked, ['/first', '/second', '/text', '/gone'])
})

test('a refused hop is never asked for', async () => {
  asked.length = 0
  const mayFollow = (url: string) => !url.endsWith('/text')
  await assert.rejects(load(`${site}/first`, { ...LIMITS, mayFollow }), { reason: 'redirect' })
  assert.deepEqual(asked, ['/first', '/second'])
})

test('each failure has its reason', async () => {
  await assert.rejects(load(`${site}/loop`, LIMITS), { reason: 'loop' })
  await assert.rejects(load(`${site}/breaks`, LIMITS), { reason: 'network' })
  await assert.rejects(load(`${site}/large`, { ...LIMITS, size: LARGE.length - 1 }), { reason: 'size' })
  await assert.rejects(load(`${site}/halves`, LIMITS), { reason: 'interrupted' })
  for (const limit of [{ time: 300 }, { silence: 300 }])
    await assert.rejects(load(`${site}/stalls`, { ...LIMITS, ...limit }), { reason: 'time' })
})

test('a large body comes in pieces', async () => {
  const pieces: Buffer[] = []
  await load(`${site}/large`, { ...LIMITS, onPiece: piece => void pieces.push(piece) })
  assert.ok(pieces.length > 1 && Buffer.concat(pieces).equals(LARGE))
})

test('a cached copy is taken and left only where that is allowed', async () => {
  const read = async (cache?: 'force-cache' | 'no-store') =>
    String((await load(`${site}/count`, { ...LIMITS, cache })).body)
  assert.deepEqual([await read('no-store'), await read('force-cache')], ['1', '2'])
  assert.deepEqual([await read('force-cache'), await read()], ['2', '3'])
})

test('a hidden page has the cookies of its partition, and ends with its work', async () => {
  const tab = await layer.open(layer.site)
  await tab.executeJavaScript(`document.cookie = 'who=ann'`)
  const cookiesIn = (partition: string) =>
    layer.pages.withHiddenPage(partition, async page => {
      await page.load(layer.site)
      return page.executeJavaScript('document.cookie')
    })
  assert.deepEqual([await cookiesIn(tab.partition), await cookiesIn('other')], ['who=ann', ''])
  assert.deepEqual(layer.pages.all(), [tab])
})
