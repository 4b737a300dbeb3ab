import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { Engine } from '../../platform/engine/engine.ts'
import { toolsWindows } from '../../platform/pages/devTools.ts'
import { writeClipboard } from '../../platform/services/clipboard.ts'
import { createEngineHelper, type EngineHelper } from '../../platform/services/engineHelper.ts'
import { offerFileForDrag } from '../../platform/services/fileDrag.ts'
import { answerFileInputs } from '../../platform/services/fileInput.ts'
import { createNativeTheme, type NativeTheme } from '../../platform/services/nativeTheme.ts'
import { showNotification } from '../../platform/services/notifications.ts'
import { runInExtension } from '../../platform/services/ownExtension.ts'
import { windowManager } from '../../platform/services/windowManager.ts'
import { hostWindows, type WindowHost } from '../../platform/windows/host.ts'
import { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { fromWindow } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { clickNotification, shownNotifications } from '../support/notifications.ts'
import { dragBetween, pointAt } from '../support/pointer.ts'
import { startRecord } from '../support/startRecord.ts'
import { becomes, keepTrying, nextEvent, within } from '../support/wait.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-services-'))
const proxy = createServer((request, response) => {
  response.writeHead(200, { 'Access-Control-Allow-Origin': '*' }).end(`proxied ${request.url}`)
})
const { port: proxyPort, close: closeProxy } = await listen(proxy)
const appFolder = join(folder, 'app')
const engine = new Engine({ userDataPath: join(folder, 'profile'), appFolder })

let windows: WindowHost
let helper: EngineHelper
let theme: NativeTheme
let first: NativeWindow
let second: NativeWindow

async function openWindow(x: number): Promise<NativeWindow> {
  const window = windows.create({
    bounds: { x, y: 60, width: 500, height: 400 },
    startRecord: () => startRecord(),
  })
  await nextEvent(window, 'loaded')
  return window
}

before(async () => {
  mkdirSync(appFolder)
  writeFileSync(join(appFolder, 'index.html'), '<!doctype html><title>Services</title><body></body>')
  writeFileSync(
    join(appFolder, 'icon.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><rect width="256" height="256"/></svg>',
  )
  await engine.start()
  windows = hostWindows(engine, 'dist/inWindow.js')
  helper = createEngineHelper(engine, join(folder, 'profile/engine/helper'))
  helper.setProxy({ proxyRules: `127.0.0.1:${proxyPort}` })
  theme = createNativeTheme(windows, toolsWindows)
  first = await openWindow(20)
  second = await openWindow(600)
})

after(async () => {
  await engine.quit()
  closeProxy()
  removeFolder(folder)
})

test('two windows, and one opened later, follow the theme', async () => {
  const isDark = (window: NativeWindow) =>
    window.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`)
  theme.source = 'dark'
  await keepTrying('both are dark', async () => (await isDark(first)) && (await isDark(second)))
  const later = await openWindow(300)
  await keepTrying('the new one is dark', () => isDark(later))
  assert.equal(theme.shouldUseDarkColors, true)
  theme.source = 'system'
  await keepTrying('the system is light', () => theme.shouldUseDarkColors === false)
  assert.equal(await isDark(later), false)
  await later.close()
})

test('a window stays on top, and shows no sign of being looked for', async () => {
  await first.setTitle('Example')
  const stateOf = (title: string) => {
    const ids =
      execFileSync('xprop', ['-root', '_NET_CLIENT_LIST'], { encoding: 'utf8' }).match(/0x\w+/g) ?? []
    const read = (id: string) =>
      execFileSync('xprop', ['-id', id, '_NET_WM_NAME', '_NET_WM_STATE'], { encoding: 'utf8' })
    return ids.map(read).find(properties => properties.includes(`${title}"`))
  }
  await windowManager.setAlwaysOnTop(first, true)
  await keepTrying('on top', () => stateOf('Example')?.includes('_NET_WM_STATE_ABOVE'))
  await windowManager.setAlwaysOnTop(first, false)
  await keepTrying('among the others', () => stateOf('Example')?.includes('_NET_WM_STATE_ABOVE') === false)
})

test('the clipboard takes text, HTML and a picture at once', async () => {
  const png = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  )
  await writeClipboard(first, { text: 'a "b"\n</script>', html: '<b>b</b>', png })
  const read = await second.evaluate(`navigator.clipboard.read().then(async ([item]) => [
    await (await item.getType('text/plain')).text(),
    await (await item.getType('text/html')).text(),
    (await createImageBitmap(await item.getType('image/png'))).width,
  ])`)
  assert.deepEqual(read, ['a "b"\n</script>', '<b>b</b>', 1])
})

test('a file input gets the chosen files, and hears of a cancel', async () => {
  const files = ['one, two.txt', 'drei ß.txt'].map(name => join(folder, name))
  for (const file of files) writeFileSync(file, 'text')
  const answers = [files, []]
  const asked: unknown[] = []
  await answerFileInputs(second.session, async options => {
    asked.push(options.properties)
    // The user takes their time, and nothing in the page holds the input.
    await second.session.send('HeapProfiler.collectGarbage')
    return answers.shift()!
  })
  const choose = `new Promise(resolve => {
    const input = Object.assign(document.createElement('input'), { type: 'file', multiple: true })
    for (const end of ['change', 'cancel']) {
      input.addEventListener(end, () => resolve([end, ...Array.from(input.files, file => file.name)]))
    }
    input.click()
  })`
  assert.deepEqual(await second.evaluate(choose), ['change', 'one, two.txt', 'drei ß.txt'])
  assert.deepEqual(await second.evaluate(choose), ['cancel'])
  assert.deepEqual(asked[0], ['openFile', 'multiSelections'])
})

test('a drag out of a window carries the offered file', async () => {
  const file = join(folder, 'dragged.txt')
  writeFileSync(file, 'text')
  await first.evaluate(`
    const item = document.createElement('div')
    Object.assign(item, { draggable: true, textContent: 'drag', style: 'position: fixed; inset: 0' })
    document.body.append(item)
    addEventListener('dragend', event => { globalThis.dragged = event.dataTransfer.types.join() })`)
  await first.focus()
  await offerFileForDrag(first, file, '[draggable]')
  const page = { evaluate: <Value>(expression: string) => first.evaluate(expression) as Promise<Value> }
  const start = await pointAt(page, '[draggable]', fromWindow(page))
  await dragBetween(page, start, { x: start.x + 100, y: start.y })
  await keepTrying('the drag has ended', () => first.evaluate(`'dragged' in globalThis`))
  assert.equal(await first.evaluate('dragged'), 'Files')
})

test('a notification tells whether it was clicked or closed, and leaves the screen', async () => {
  const closed = showNotification(first, { title: 'Tea', body: `It's "ready"` })
  await becomes(() => shownNotifications().length, 1)
  closed.close()
  assert.equal(await within('its end', closed.ended), 'closed')
  await becomes(shownNotifications, [])

  const clicked = showNotification(first, { title: 'Tea', body: 'It is cold' })
  await clickNotification()
  assert.equal(await within('its end', clicked.ended), 'clicked')
  await becomes(shownNotifications, [])
})

test('a window that is closed before it is there stays closed, and leaves no question open', async () => {
  const openApps = async () => {
    const { targetInfos } = await engine.browser.send('Target.getTargets', { filter: [{ type: 'app' }] })
    return targetInfos.map(({ targetId }) => targetId).sort()
  }
  const before = await openApps()
  const bounds = { x: 0, y: 0, width: 400, height: 300 }
  const window = new NativeWindow(engine, '', 0, { bounds, startRecord: () => startRecord() })
  const isRefused = assert.rejects(window.ask('showPrompt', {}), /closed/)
  const opening = window.open()
  await window.close()
  await within('the end of the question', isRefused)
  await opening
  await becomes(openApps, before)
})

test('an extension of ours goes through the proxy, also after a crash of the engine', async () => {
  const extension = runInExtension(engine, {
    name: 'test',
    folder: join(folder, 'profile/engine/test'),
    manifest: {},
    script: 'const load = async address => (await fetch(address)).text()',
  })
  await helper.proxyInForce()
  assert.equal(await extension.call('load', 'http://site.test/a'), 'proxied http://site.test/a')

  const running = (await helper.processes()).find(({ type }) => type === 'browser')
  const restarted = nextEvent(engine, 'restarted')
  process.kill(running!.pid, 'SIGKILL')
  await restarted
  await helper.proxyInForce()
  assert.equal(await extension.call('load', 'http://site.test/b'), 'proxied http://site.test/b')
})
