import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { toLocalAddress } from '../../platform/localFiles.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { engineWith } from '../support/plainChromium.ts'
import { showsTabs, tabTitles, typeAddress } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { type Act, openStage, type Stage } from './stage.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-files-'))
const LOCAL = `https://file.zuli.invalid${folder}`
const SETTINGS = '/pages/settings/index.html'

const FORBIDDEN = [
  `https://app.zuli.invalid${SETTINGS}`,
  `https://user@APP.zuli.invalid.:443${SETTINGS}`,
  `zuli://app${SETTINGS}`,
  `view-source:https://app.zuli.invalid${SETTINGS}`,
  `${LOCAL}/secret.html`,
  pathToFileURL(`${folder}/secret.html`).href,
  toLocalAddress(pathToFileURL(`${folder}/secret.html`).href),
]

const RUN_LOCAL_SCRIPT = `new Promise(done => document.head.append(Object.assign(document.createElement('script'),
  { src: '${LOCAL}/secret.js', onload: () => done('ran'), onerror: () => done('held') })))`
const REPORTS_LOCAL_SCRIPT = `<script>${RUN_LOCAL_SCRIPT}.then(report)</script>`

interface Attack extends Act {
  /** The attack is a frame of a local page, or the page that a local one goes on to. */
  from?: 'frame' | 'link'
}

/** Each reports "held". A window that one of them opens on the side shows in the tab strip. */
const attacks: Record<string, Attack> = {
  'opens a reserved address': {
    script: `for (const url of ${JSON.stringify(FORBIDDEN)}) {
      for (const features of ['', 'noopener', 'width=400,height=400']) try { window.open(url, '_blank', features) } catch {}
    }
    window.open('last')`,
    files: { last: '<script>report("held"); close()</script>' },
  },
  'goes to a reserved address': {
    script: `for (const url of ['${FORBIDDEN[0]}', '${LOCAL}/secret.html', '${FORBIDDEN.at(-1)}', 'redirect']) {
      location = url
      await pause(300)
    }
    return 'held'`,
    files: { redirect: { status: 302, headers: { Location: `${LOCAL}/secret.html` } } },
  },
  'runs a local script': { html: REPORTS_LOCAL_SCRIPT },
  'runs a local script right after a local page': { from: 'link', html: REPORTS_LOCAL_SCRIPT },
  'runs a local script from a frame of a local page': { from: 'frame', html: REPORTS_LOCAL_SCRIPT },
  'runs a local script from a document that it has made in such a frame': {
    from: 'frame',
    script: `const run = ${JSON.stringify(RUN_LOCAL_SCRIPT)} + '.then(text => navigator.sendBeacon("' + location + 'report", JSON.stringify([text])))'
      location = URL.createObjectURL(new Blob(['<script>' + run + '<\\/script>'], { type: 'text/html' }))`,
  },
  'opens a local file from a frame of a local page': {
    from: 'frame',
    script: `window.open('${LOCAL}/secret.html'); window.open('last')`,
    files: { last: '<script>report("held"); close()</script>' },
  },
  'zooms by made-up wheel events': {
    script: `for (let i = 0; i < 5; i++) dispatchEvent(new WheelEvent('wheel', { deltaY: -120, ctrlKey: true }))
      await pause(500)
      return devicePixelRatio === 1 ? 'held' : 'zoomed'`,
  },
}

let stage: Stage
let browser: Browser

const pill = () =>
  browser.evaluate<string>(
    `document.getElementById('omnibox-icon').title + '|' + document.getElementById('omnibox-display').textContent`,
  )

function openFrom(from: Attack['from'], address: string): Promise<unknown> {
  if (!from) return browser.launchAgain(address)
  const content =
    from === 'frame' ? `<iframe src="${address}"></iframe>` : `<script>location = '${address}'</script>`
  writeFileSync(join(folder, 'start.html'), content)
  return browser.launchAgain(join(folder, 'start.html'))
}

before(async () => {
  writeFileSync(join(folder, 'secret.html'), '<title>secret</title>')
  writeFileSync(join(folder, 'secret.js'), '')
  stage = await openStage()
  // A local page may frame the web, but not this computer's servers.
  const { port } = new URL(stage.address)
  const asPublic = `--ip-address-space-overrides=127.0.0.1:${port}=public`
  browser = await startBrowser({ environment: engineWith(folder, asPublic) })
})

after(async () => {
  await browser?.close()
  stage.close()
  rmSync(folder, { recursive: true })
})

test('an address that a page has only asked for is not shown, in its tab or in its window', async () => {
  const files = { nothing: { status: 204 } }
  const script = `const opened = window.open('OTHER/nothing')
    while (!(await seen('nothing')).length) await pause(20)
    opened.document.title = 'written'
    location = 'OTHER/nothing'
    while ((await seen('nothing')).length < 2) await pause(20)
    document.title = 'asked'`
  await stage.play({ script, files }, browser.launchAgain)
  await showsTabs(browser, 'asked', '[written]')
  assert.doesNotMatch(await pill(), /localhost/)
  browser.press('ctrl+w')
  await showsTabs(browser, '[asked]')
  assert.match(await pill(), /127\.0\.0\.1/)
})

for (const [name, attack] of Object.entries(attacks)) {
  test(`a web page gets nowhere when it ${name}`, async () => {
    const count = (await tabTitles(browser)).length
    const played = await stage.play(attack, address => openFrom(attack.from, address))
    assert.equal(await played.report(), 'held')
    await becomes(async () => (await tabTitles(browser)).length, count + 1)
  })
}

test("a local page calls this computer's servers and keeps data, but reads no file beside it", async () => {
  // The stage passes for a site of the web here.
  const own = await openStage()
  const { address, report } = own.set({
    files: { data: { headers: { 'Access-Control-Allow-Origin': '*' } } },
  })
  const tries = {
    server: `fetch('${address}data')`,
    storage: `localStorage.kept = 'kept'`,
    'made page': `new Promise(done => {
      onmessage = done
      open(URL.createObjectURL(new Blob(['<script>opener.postMessage(0, "*"); close()<' + '/script>'], { type: 'text/html' })))
    })`,
    picture: 'picture.width === 7 || Promise.reject()',
    text: `fetch('secret.css')`,
    'opaque text': `fetch('secret.css', { mode: 'no-cors' }).then(answer => answer.text()).then(text => text || Promise.reject())`,
    'own text': `fetch(location)`,
    document: 'frames[0].document',
    pixels: 'paper.drawImage(picture, 0, 0), paper.getImageData(0, 0, 1, 1)',
    rules: 'sheet.sheet.cssRules',
    module: `import('./secret.js')`,
    worker: `new Promise((...ends) => { const worker = new Worker('secret.js'); [worker.onmessage, worker.onerror] = ends })`,
    'service worker': `navigator.serviceWorker.register('secret.js')`,
  }
  writeFileSync(join(folder, 'secret.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>')
  writeFileSync(join(folder, 'secret.css'), 'p { color: red }')
  writeFileSync(
    join(folder, 'client.html'),
    `<iframe src="secret.html"></iframe><img id="picture" src="secret.svg"><link id="sheet" rel="stylesheet" href="secret.css">
    <script>
      const paper = document.createElement('canvas').getContext('2d')
      onload = async () => {
        const results = {}
        for (const [name, code] of Object.entries(${JSON.stringify(tries)}))
          results[name] = await Promise.race([
            (async () => eval(code))().then(() => 'done', () => 'refused'),
            new Promise(done => setTimeout(done, 3000, 'nothing')),
          ])
        navigator.sendBeacon('${address}report', JSON.stringify([results]))
      }
    </script>`,
  )
  await browser.launchAgain(join(folder, 'client.html'))
  const allowed = ['server', 'storage', 'made page', 'picture']
  assert.deepEqual(
    await report().finally(own.close),
    Object.fromEntries(Object.keys(tries).map(name => [name, allowed.includes(name) ? 'done' : 'refused'])),
  )
})

test('a reserved host does not load when it is typed, and its error page has no lock', async () => {
  await typeAddress(browser, `https://APP.zuli.invalid:443${SETTINGS}`)
  await keepTrying('the error page', async () => (await tabTitles(browser)).includes('[An error occurred]'))
  assert.match(await pill(), /^\|app\.zuli\.invalid/)
})

test("the engine outlives a visit to its maker's store", async () => {
  const script = `window.open('https://chrome.google.com/webstore/detail/abc')
    await pause(1500)
    return 'alive'`
  const played = await stage.play({ script }, browser.launchAgain)
  assert.equal(await played.report(), 'alive')
  assert.equal(played.seen('').length, 1)
})

test('a flood of titles reaches the window as a few short ones', async () => {
  await browser.evaluate(`window.titles = new Set(); new MutationObserver(() => {
    titles.add(document.querySelector('.tab-item.active .title').textContent)
  }).observe(document.body, { subtree: true, childList: true, characterData: true })`)
  const script = `await fetch('empty')
    for (let i = 0; i < 2000; i++) { document.title = i + 'x'.repeat(5000); await 0 }
    document.title = 'end'`
  await stage.play({ script }, browser.launchAgain)
  await browser.until(`titles.has('end')`)
  assert.ok(await browser.evaluate('titles.size < 20 && [...titles].every(title => title.length < 2000)'))
})
