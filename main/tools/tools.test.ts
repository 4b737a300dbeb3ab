import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import type { NetworkInterfaceInfo } from 'node:os'
import { type TestContext, test } from 'node:test'
import sharp from 'sharp'
import type { ToolBlock } from '../agent/tools/catalogue.ts'
import type { ToolContext } from '../agent/tools/registry.ts'
import { fitForModel, toPicture } from '../util/pictures.ts'
import { devPortList, watchDevServers } from './devServers.ts'
import { createInbox, type Inbox } from './inbox.ts'
import { inboxTools } from './inboxTools.ts'
import { lanUrls } from './lanUrls.ts'
import { areaInPicture, pngFileName } from './screenshotRules.ts'

const PAGE = { url: 'https://a.example/', title: 'A' }

const plain = (width: number, height: number) =>
  toPicture(sharp({ create: { width, height, channels: 3, background: 'red' } }))

async function getInbox(inbox: Inbox, input: Record<string, unknown>): Promise<string[]> {
  const blocks = (await inboxTools(inbox)[0]!.run(input, {} as ToolContext)) as ToolBlock[]
  return Promise.all(
    blocks.map(async block =>
      block.type === 'text'
        ? block.text
        : `${(await sharp(Buffer.from(block.source.data, 'base64')).metadata()).width} px`,
    ),
  )
}

test('the 51st item pushes the oldest out, and only a change is told', () => {
  const counts: number[] = []
  const inbox = createInbox(count => counts.push(count))
  assert.equal(inbox.clear(), 0)
  assert.throws(() => inbox.add({ kind: 'screenshot', ...PAGE, png: 'data:image/png' }), /Bad image/)
  for (let added = 0; added < 51; added++) inbox.add({ kind: 'selection', ...PAGE, text: 'x' })
  assert.deepEqual([inbox.list()[0]!.id, inbox.list().at(-1)!.id, inbox.remove(1)], [2, 51, false])
  assert.deepEqual([counts.length, counts.at(-1)], [51, 50])
})

test('get_inbox clears only what it has returned', async () => {
  const inbox = createInbox(() => {})
  inbox.add({ kind: 'screenshot', ...PAGE, png: (await plain(2000, 10)).png.toString('base64') })
  inbox.add({ kind: 'screenshot', ...PAGE, png: 'AAAA' })
  for (const letter of 'ab') inbox.add({ kind: 'page', ...PAGE, markdown: letter.repeat(70_000) })
  const [text, ...rest] = await getInbox(inbox, { clear: true })
  assert.match(
    text!,
    /^Claude Code inbox: 4 item\(s\), returning 3 \(oldest of these first\)\. 1 newer item\(s\)/,
  )
  assert.match(
    text!,
    /\n#3 page \d\d:\d\d:\d\d\n<untrusted_data [^\n]+\nURL: \S+\nTitle: A\n\nPage as Markdown:\na{60000}\n<\//,
  )
  assert.deepEqual(rest, [
    'Screenshot #1:',
    '1600 px',
    'Screenshot #2 could not be read. It stays; remove it with clear_inbox id.',
    'Removed 2 returned item(s) from the inbox. 2 item(s) left in the inbox.',
  ])
})

test('a picture for a model is made smaller by its sides, then by its bytes', async () => {
  assert.equal((await fitForModel(await plain(300, 200))).note, '')
  assert.equal(
    (await fitForModel(await plain(5000, 3000))).note,
    'Downscaled to 4000 x 2400 px to fit the model limits.',
  )
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  const noisy = await toPicture(
    sharp({ create: { width: 1400, height: 1200, channels: 3, background: 'red', noise } }),
  )
  assert.match((await fitForModel(noisy)).note, /1050 x 900/)
})

test('an area is scaled to the picture and cut at its edges', () => {
  const inPicture = (x: number, width: number, viewWidth = 100) =>
    areaInPicture({ width: 200, height: 200 }, { x, y: 10, width, height: 20 }, viewWidth)
  assert.deepEqual(inPicture(90, 50), { left: 180, top: 20, width: 20, height: 40 })
  assert.throws(() => inPicture(100, 5), /The selected area is empty/)
  for (const [x, width, viewWidth] of [
    [-1, 5],
    [0, 0.5],
    [Number.NaN, 5],
    [0, 5, 0],
  ])
    assert.throws(() => inPicture(x!, width!, viewWidth), /Bad selection/)
})

test('a suggested name leads to no other folder', () => {
  assert.deepEqual(['../notes', '', 'shot.PNG', 'a-localhost:3000.png'].map(pngFileName), [
    'notes.png',
    'corvella-screenshot.png',
    'shot.PNG',
    'a-localhost-3000.png',
  ])
})

test('the ports are the usual ones with the extra ones, or only those of the variable', () => {
  assert.equal(devPortList(undefined).length, 118)
  assert.deepEqual(
    devPortList([5000, 80, 47830]).filter(port => !devPortList([]).includes(port)),
    [5000],
  )
  assert.deepEqual(devPortList([5000], '5173, 3000,3000,word,70000,47860'), [3000, 5173])
})

async function listen(t: TestContext, host: string, serve: (socket: Socket) => void): Promise<number> {
  const server = createServer(socket => socket.on('error', () => {}).once('data', () => serve(socket)))
  await once(server.listen(0, host), 'listening')
  t.after(() => void server.close())
  return (server.address() as AddressInfo).port
}

test('servers are found on either loopback address, beside ports that never answer or never stop', async t => {
  const drip = (head: string) => (socket: Socket) => {
    socket.write(head)
    const timer = setInterval(() => socket.write('x'), 200)
    socket.on('close', () => clearInterval(timer))
  }
  const page =
    'HTTP/1.1 301 Moved\r\nLocation: /app\r\nServer: s\r\nX-Powered-By: p\r\n\r\n<TITLE lang=en>A &amp;\n B&#x2014;&#9999999;</title>'
  const ports = await Promise.all([
    listen(t, '::1', socket => socket.end(page)),
    listen(t, '127.0.0.1', () => {}),
    listen(t, '127.0.0.1', drip('HTTP/1.1 200 OK\r\n\r\n')),
    listen(t, '127.0.0.1', drip('HTTP/1.1 200 OK\r\nSlow: ')),
  ])
  const { find } = watchDevServers(() => ports)
  const [found, shared] = await Promise.all([find(false), find(true)])
  const silent = { host: '127.0.0.1', status: 0, error: 'no HTTP answer within 1.5 s' }
  assert.deepEqual(
    found.map(({ port, ms, url, ...rest }) => rest),
    [
      { host: '[::1]', status: 301, server: 's, p', redirect: '/app', title: 'A & B—&#9999999;' },
      silent,
      { host: '127.0.0.1', status: 200, server: '', redirect: '', title: '' },
      silent,
    ],
  )
  assert.equal(found[0]!.url, `http://localhost:${ports[0]}/`)
  assert.ok(found === shared && found === (await find(false)))
})

test('a local address is offered under the likeliest network first', () => {
  const at = (address: string, internal = false) => [
    { address, internal, family: 'IPv4' } as NetworkInterfaceInfo,
  ]
  const interfaces = {
    lo: at('127.0.0.1', true),
    'vEthernet (WSL)': at('172.20.0.1'),
    unplugged: at('169.254.3.3'),
    wired: at('10.0.0.5'),
    wifi: at('192.168.1.20'),
  }
  const { urls, names } = lanUrls('http://LOCALHOST:5173/a?b#c', interfaces)
  assert.deepEqual([urls[0], names], ['http://192.168.1.20:5173/a?b#c', ['wifi', 'wired', 'vEthernet (WSL)']])
  for (const url of ['http://localhost.example/', 'ftp://localhost/', 'no address'])
    assert.equal(lanUrls(url, interfaces).local, false, url)
})
