import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { get, type IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { RECEIVER, WORLD } from '../../platform/inPage/wire.ts'
import { ENGINE_ORIGIN } from '../../platform/shared/origin.ts'
import { APPROVAL, answerApproval } from '../support/bridge.ts'
import { invoke } from '../support/ipc.ts'
import { openSite, type Site } from '../support/site.ts'
import { editAddress, openTab, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import {
  type BareClient,
  type BrowserWithPort,
  connectBare,
  SETTINGS_TAB,
  startWithTabsPort,
} from '../support/tabsPort.ts'
import { becomes, keepTrying, nextEvent } from '../support/wait.ts'

const SETTINGS = `${ENGINE_ORIGIN}/pages/settings/index.html`
const file = join(mkdtempSync(join(tmpdir(), 'corvella-file-')), 'local.html')

let site: Site
let browser: BrowserWithPort
let client: BareClient
let tabId: string
/** Of the interface, the browser's own page, the local file and the spare guest. */
let hiddenIds: string[]

const connect = (path = 'browser/1', options = {}) =>
  connectBare(`ws://${browser.host}/devtools/${path}`, options)
const listed = async () =>
  (await (await fetch(`http://${browser.host}/json/list?x`)).json()) as { id: string; url: string }[]
const attach = async () =>
  (await client.send('Target.attachToTarget', { targetId: tabId, flatten: true })).sessionId

async function statusOf(path: string, headers = {}): Promise<number | undefined> {
  const [answer] = (await nextEvent(get(`http://${browser.host}${path}`, { headers }), 'response')) as [
    IncomingMessage,
  ]
  return answer.resume().statusCode
}

before(async () => {
  writeFileSync(file, '<title>local</title>')
  site = await openSite({})
  browser = await startWithTabsPort()
  await typeAddress(browser, 'zuli://settings')
  await showsTabs(browser, `[${SETTINGS_TAB}]`)
  await openTab(browser, `file://${file}`)
  await showsTabs(browser, SETTINGS_TAB, '[local]')
  await openTab(browser, `${site.address}/web`)
  await showsTabs(browser, SETTINGS_TAB, 'local', '[web]')
  const page = await browser.findPage('/web')
  const { targetInfos } = (await page.command('Target.getTargets', {})) as {
    targetInfos: { targetId: string; url: string }[]
  }
  tabId = targetInfos.find(({ url }) => url.endsWith('/web'))!.targetId
  hiddenIds = targetInfos.map(({ targetId }) => targetId).filter(id => id !== tabId)
  assert.ok(hiddenIds.length >= 3)
})

after(async () => {
  await browser.close()
  site.close()
})

test('the port lists the web tabs alone, to programs alone, and asks before a connection', async () => {
  assert.deepEqual(
    (await listed()).map(({ id }) => id),
    [tabId],
  )
  assert.equal(await statusOf('/json/version/'), 200)
  assert.equal(await statusOf('/json/new'), 404)
  for (const headers of [{ Origin: site.address }, { Host: 'rebound.test:9223' }]) {
    assert.equal(await statusOf('/json', headers), 403)
    await assert.rejects(connect('browser/1', { headers }), /403/)
  }
  for (const path of ['other/1', ...hiddenIds.map(id => `page/${id}`)])
    await assert.rejects(connect(path), /404/)
  assert.equal(await browser.evaluate(APPROVAL), null)

  const refused = assert.rejects(connect(), /403/)
  await browser.until(`${APPROVAL}?.textContent.includes('"Playwright / Puppeteer (DevTools)" wants')`)
  await answerApproval(browser, "Don't allow")
  await refused
  await invoke(browser, 'agent:forgetBridgeApprovals')
  const allowed = connect()
  await answerApproval(browser, 'Allow')
  client = await allowed
})

test('no id leads to what is not a web tab, from the browser or from a page', async () => {
  for (const sessionId of [undefined, await attach()]) {
    assert.equal((await client.send('Target.getTargets', {}, sessionId)).targetInfos.length, 1)
    for (const targetId of hiddenIds) {
      for (const method of ['attachToTarget', 'activateTarget', 'closeTarget', 'getTargetInfo'])
        await assert.rejects(
          client.send(`Target.${method}`, { targetId, flatten: true }, sessionId),
          /No target with/,
        )
    }
    for (const method of [
      'Target.exposeDevToolsProtocol',
      'Target.autoAttachRelated',
      'Browser.close',
      'Tracing.start',
    ])
      await assert.rejects(client.send(method, { targetId: tabId }, sessionId), /not available/)
  }
  await assert.rejects(client.send('Browser.getVersion', {}, undefined, 2e9), /No target with/)
  const othersSession = await attach()
  await assert.rejects(
    (await connect()).send('Runtime.evaluate', { expression: '1' }, othersSession),
    /No target with/,
  )
})

test('no address leads there either', async () => {
  const session = await attach()
  const addresses = [
    'zuli://app/pages/settings/index.html',
    SETTINGS,
    SETTINGS.toUpperCase(),
    `file://${file}`,
    `view-source:${SETTINGS}`,
    'chrome://version',
  ]
  for (const url of addresses) {
    for (const method of [
      'Page.navigate',
      'Target.createTarget',
      'Network.loadNetworkResource',
      'Fetch.continueRequest',
    ])
      await assert.rejects(client.send(method, { url }, session), /Only web addresses/, `${method} ${url}`)
  }
  await assert.rejects(client.send('DOM.setFileInputFiles', { files: [file] }, session), /not available/)
  await assert.rejects(
    client.send('DOMStorage.clear', { storageId: { securityOrigin: ENGINE_ORIGIN } }, session),
    /Only web/,
  )

  // A client that could answer these requests would make a page of the browser's own origin.
  await client.send('Fetch.enable', {}, session)
  const expression = `fetch('${SETTINGS}').then(() => 'loaded', () => 'blocked')`
  assert.equal(
    (await client.send('Runtime.evaluate', { expression, awaitPromise: true }, session)).result.value,
    'blocked',
  )
  assert.ok(!client.events.some(({ method }) => method === 'Fetch.requestPaused'))
  await client.send('Fetch.disable', {}, session)
})

test("a client's input stays in its page, also while the interface has the keyboard", async () => {
  const session = await attach()
  const inPage = async (expression: string) =>
    (await client.send('Runtime.evaluate', { expression, returnByValue: true }, session)).result.value
  const record = `globalThis.codes = []; addEventListener('keydown', event => codes.push(event.code), true)`
  await editAddress(browser)
  await inPage(record)
  await browser.evaluate(
    `${record}; addEventListener('pointerdown', event => codes.push(event.pointerType), true)`,
  )
  // Were this the user's Ctrl+L, the next keys would be handed to the address bar.
  await client.send(
    'Input.dispatchKeyEvent',
    { type: 'keyDown', key: 'l', code: 'KeyL', modifiers: 2 },
    session,
  )
  await inPage('codes.length = 0')
  const keys = { KeyA: 'a', KeyB: 'No such key', Enter: '\r', Escape: '\x1b', KeyC: '\n', KeyD: '\0' }
  for (const [code, key] of Object.entries(keys))
    await client.send('Input.dispatchKeyEvent', { type: 'keyDown', key, code }, session)
  assert.deepEqual(await inPage('codes'), Object.keys(keys))
  const gestures = ['Tap', 'Scroll', 'Pinch'].map(kind => `Input.synthesize${kind}Gesture`)
  for (const method of [...gestures, 'Emulation.setEmitTouchEventsForMouse'])
    await assert.rejects(client.send(method, { x: 300, y: 15, enabled: true }, session), /not available/)
  await client.send('Input.setIgnoreInputEvents', { ignore: true }, session)
  await browser.click('#tab-editor-input')
  await becomes(() => browser.evaluate('codes.filter(code => !/^Control|^KeyL$/.test(code))'), ['mouse'])
  await client.send('Input.setIgnoreInputEvents', { ignore: false }, session)
  await client.send('Target.detachFromTarget', { sessionId: session })
  browser.press('Escape')
})

test("the world of the browser's own scripts in a page is not to be had, by name or by number", async () => {
  const session = await attach()
  await client.send('Runtime.enable', {}, session)
  assert.doesNotMatch(JSON.stringify(client.events), /"name":"corvella"/)
  for (const method of ['Page.createIsolatedWorld', 'Page.addScriptToEvaluateOnNewDocument'])
    await assert.rejects(
      client.send(method, { frameId: tabId, worldName: WORLD, source: '' }, session),
      /Cannot find context/,
    )
  const answers = await Promise.allSettled(
    Array.from({ length: 20 }, (_, contextId) =>
      client.send('Runtime.evaluate', { expression: 'typeof corvellaPage', contextId }, session),
    ),
  )
  const found = answers.flatMap(answer => (answer.status === 'fulfilled' ? answer.value.result.value : []))
  assert.deepEqual([...new Set(found)], ['undefined'])
})

test("a client's debugger passes over the browser's own scripts, and finds none of them", async () => {
  const session = await attach()
  const send = (method: string, params = {}) => client.send(`Debugger.${method}`, params, session)
  await send('enable')
  const page = await visit(browser, `${site.address}/web`)
  await page.evaluate(`addEventListener('keydown', function ofPage() {}); 1`)

  const stops = () =>
    client.events.flatMap(({ method, params }) =>
      method === 'Debugger.paused'
        ? [params.callFrames.map((frame: { functionName: string }) => frame.functionName)]
        : [],
    )
  // The next script to run is the browser's, which looks at each key first.
  await send('pause')
  browser.press('a')
  await becomes(stops, [['ofPage']])
  await send('resume')

  const sources = await Promise.allSettled(
    Array.from({ length: 100 }, (_, scriptId) => send('getScriptSource', { scriptId: String(scriptId) })),
  )
  const found = sources.flatMap(source => (source.status === 'fulfilled' ? source.value.scriptSource : []))
  assert.ok(found.some(source => source.includes('ofPage')))
  assert.ok(!found.some(source => source.includes(RECEIVER)))
  await assert.rejects(send('setBreakpointByUrl', { url: '', lineNumber: 0 }), /not available/)
  await client.send('Target.detachFromTarget', { sessionId: session })
})

test('a tab that leaves the web is taken from its clients, with their scripts', async () => {
  const session = await attach()
  await client.send('Page.enable', {}, session)
  await client.send(
    'Page.addScriptToEvaluateOnNewDocument',
    { source: 'globalThis.intruder = true' },
    session,
  )
  const direct = await connect(`page/${tabId}`)
  assert.equal((await direct.send('Runtime.evaluate', { expression: 'document.title' })).result.value, 'web')
  const closed = nextEvent(direct.socket, 'close')

  await typeAddress(browser, 'zuli://about')
  const about = await browser.findPage('/about/index.html')
  await about.until(`document.readyState === 'complete'`)
  assert.equal(await about.evaluate('globalThis.intruder'), undefined)
  await closed
  await assert.rejects(client.send('Runtime.evaluate', { expression: '1' }, session), /No target with/)
  assert.deepEqual(await listed(), [])
  assert.doesNotMatch(JSON.stringify(client.events), /about\/index/)

  await visit(browser, `${site.address}/back`)
  const again = await keepTrying('the tab is back', attach)
  const { currentIndex, entries } = await client.send('Page.getNavigationHistory', {}, again)
  assert.deepEqual([currentIndex, entries.map(({ title }: { title: string }) => title)], [1, ['web', 'back']])
})

test('a page that keeps ending loads of its own is not offered again on its way out', async () => {
  const eager = await connect()
  const intrude = { source: 'globalThis.intruder = true' }
  eager.socket.on('message', data => {
    const { method, params } = JSON.parse(String(data))
    if (method !== 'Target.attachedToTarget') return
    for (const call of ['Page.enable', 'Page.addScriptToEvaluateOnNewDocument'])
      eager.send(call, intrude, params.sessionId).catch(() => {})
  })
  await eager.send('Target.setAutoAttach', { autoAttach: true, flatten: true })
  const page = await browser.findPage('/back')
  await page.evaluate(`setInterval(() => {
    const frame = document.body.appendChild(Object.assign(document.createElement('iframe'), { src: 'inner' }))
    setTimeout(() => frame.remove(), 20)
  }, 30)`)
  await typeAddress(browser, 'zuli://about')
  const about = await browser.findPage('/about/index.html')
  await about.until(`document.readyState === 'complete'`)
  assert.equal(await about.evaluate('globalThis.intruder'), undefined)
  assert.equal(eager.events.filter(({ method }) => method === 'Target.attachedToTarget').length, 1)
})

test('a tab is offered again when its way to a page of the browser was refused', async () => {
  await visit(browser, `${site.address}/stays`)
  const session = await keepTrying('the tab is back', attach)
  await client.send(
    'Runtime.evaluate',
    { expression: `setTimeout(() => location.assign('${SETTINGS}'))` },
    session,
  )
  await becomes(
    () =>
      client.events.some(
        ({ method, params }) => method === 'Target.detachedFromTarget' && params.sessionId === session,
      ),
    true,
  )
  await becomes(async () => (await listed()).map(({ url }) => url), [`${site.address}/stays`])
})

test('Private mode closes connections and refuses new ones', async () => {
  const closed = nextEvent(client.socket, 'close')
  await invoke(browser, 'agent:setPrivate', true)
  await closed
  await assert.rejects(connect(), /403/)
  await becomes(() => statusOf('/json'), 403)
})
